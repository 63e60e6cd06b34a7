// Boxes made and spoken to in text, as one types them in a patcher:
//
//     Box box("pack 0 0.5 foo");
//     EXPECT_EQ(box.send("[1] 3"), "");
//     EXPECT_EQ(box.send("bang"), "[0] list 0 3. foo");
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

    std::string send(const std::string& messages);
    std::string heard();      // what left the outlets since the last message
    void send(int inlet, t_symbol* selector, int32_t argc, t_atom* argv);
    std::string assistance(int kind, int index);

    t_object* x = nullptr;      // null when none was made

private:
    std::vector<t_object*> m_ears;
};

// A row of a table of cases: a box, the messages sent to it, and what leaves its outlets.
struct BoxCase {
    const char* box;
    const char* messages;
    const char* heard;
};
void check_boxes(std::initializer_list<BoxCase> cases);
