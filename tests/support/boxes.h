// Boxes made and spoken to in text, as one types them in a patcher:
//
//     Box box("pack 0 0.5 foo");
//     EXPECT_EQ(box.tell("[1] 3"), "");
//     EXPECT_EQ(box.tell("bang"), "[0] list 0 3. foo");
//
// A message in front of which stands no inlet goes to the leftmost. Several are parted by "; ", and so is what leaves the
// outlets, in that order.
#pragma once

#include <kiv/outlet.h>

#include <string>
#include <vector>

class Box {
public:
    explicit Box(const std::string& text);
    explicit Box(t_object* x);
    ~Box();
    Box(const Box&) = delete;
    Box& operator=(const Box&) = delete;

    std::string tell(const std::string& messages);
    std::string heard();      // since it was told something
    void send(int inlet, t_symbol* selector, int32_t argc, t_atom* argv);
    std::string assistance(int kind, int index);

    t_object* x = nullptr;      // null when none was made

private:
    std::vector<t_object*> m_ears;
};

// A table of them: a box, what it is told, and what it says.
struct BoxCase {
    const char* box;
    const char* messages;
    const char* heard;
};
void check_boxes(std::initializer_list<BoxCase> cases);
