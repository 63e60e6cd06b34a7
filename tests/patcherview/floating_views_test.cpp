// Views that float above the windows: the lens and the holder.
#include <kiv/convenience.h>
#include <kiv/uibox.h>

#include <map>

#include "patcherview/holder/click_screen.h"
#include "patcherview/view/magnifier.h"
#include "support/hand.h"
#include "support/viewed_patcher.h"

namespace {

using Lens = ViewedPatcher;

TEST_F(Lens, ShowsTheSamePlaceTwiceAsLargeSharesTheSelectionAndGoesWithItsSource)
{
    auto *a = add_box("@kivclass comment"), *b = add_box("@kivclass comment");
    auto* source = add_view();
    source->vis();
    auto* magnifier = magnifier_new();
    auto point = source->canvas->getScreenPosition().translated(10, 120);
    object_attr_setsym(source, sym::toolbarid, sym::empty);
    magnifier->component->magnifyAt(point);
    EXPECT_EQ(patcher->view_count(), 1);

    object_attr_setsym(source, sym::toolbarid, gensym("patcherwindow"));
    select(source, { a });
    magnifier->component->magnifyAt(point);
    auto* own = as_view(magnifier->floatingpatcherview);
    ASSERT_TRUE(own);
    t_rect seen = own->canvas->visibleArea();
    EXPECT_EQ(std::tuple(seen.x, seen.y, seen.width, seen.height), std::tuple(-40, 70, 100, 100));
    EXPECT_EQ(own->canvas->selectedBoxes(), std::vector { a });
    select(own, { b });
    EXPECT_EQ(source->canvas->selectedBoxes(), std::vector { b });
    select(source, {});
    EXPECT_TRUE(own->canvas->selectedBoxes().empty());

    source->invis();
    EXPECT_FALSE(is_object(own));
    source->vis();
    magnifier->component->magnifyAt(point);
    EXPECT_EQ(patcher->view_count(), 2);
    object_free(patcher);
    EXPECT_FALSE(magnifier->patcherview || magnifier->floatingpatcherview);
    object_free(magnifier);
}

// Stands for both the target and the client of a holder.
struct Client : kiv::Object {
    void ask(t_symbol* question, kiv::Atoms, t_atom* answer)
    {
        heard += question->name + std::string(" ");
        *answer = answers.contains(question->name) ? answers[question->name] : as_atom(0);
        if (question == frees_view_at)
            object_free(view);
    }
    void hidden() { heard += "invisaction "; }
    void show_target(int32_t) { heard += "showtarget "; }

    std::map<std::string, t_atom> answers;
    std::string heard;
    t_symbol* frees_view_at = nullptr;
    t_patcherview* view = nullptr;
};

struct Holders : ViewedPatcher {
    Holders()
    {
        if (!kiv::class_of<Client>) {
            kiv::Class<Client> c("test_holder_client", sym::nobox);
            c.raw<&Client::hidden>("invisaction").raw<&Client::show_target>("showtarget");
            for (auto* question : { "clickaction", "trackaction", "keyaction", "specialcount", "specialclick" })
                c.on<&Client::ask>(question);
        }
        client = kiv::make<Client>();
        object_attr_setlong(patcher, sym::locked, 1);
        box = add_box("@kivclass comment @patching_rect 40 40 80 20");
        client->view = view = add_view(sym::jpatcherholder, static_cast<t_object*>(client), static_cast<t_object*>(client));
        view->vis();
        object_method(view->window, gensym("getdefaultfocuscomponent"), &window);
    }
    ~Holders() override { object_free(client); }

    Client* client;
    t_jbox* box;
    t_patcherview* view;
    juce::Component* window = nullptr;
};

TEST_F(Holders, TheClientDecidesWhatClicksAndKeysDo)
{
    t_rect wanted { 30, 40, 300, 200 }, got {};
    object_method(view->window, sym::setrect, &wanted);
    object_method(view->window, sym::getrect, &got);
    EXPECT_EQ(std::tuple(got.x, got.y, got.width, got.height), std::tuple(30, 40, 300, 200));
    EXPECT_EQ(view->canvas->getWidth(), 300);

    Hand hand(*view->canvas);
    client->answers["specialcount"] = as_atom(12);
    hand.move({ 50, 50 });
    hand.click({ 80, 38 });      // on the badge
    EXPECT_EQ(std::exchange(client->heard, {}), "trackaction specialcount specialclick ");

    EXPECT_FALSE(window->keyPressed(juce::KeyPress('a')));
    client->answers["keyaction"] = as_atom(1);
    EXPECT_TRUE(window->keyPressed(juce::KeyPress('a')));
    EXPECT_EQ(std::exchange(client->heard, {}), "keyaction keyaction invisaction showtarget ");
    EXPECT_FALSE(view->visible || window->isOnDesktop() || window->isCurrentlyModal());

    view->vis();
    window->inputAttemptWhenModal();
    EXPECT_EQ(client->heard, "showtarget ");
    EXPECT_FALSE(view->visible);
    EXPECT_EQ(add_view(sym::jpatcherholder, static_cast<t_object*>(client))->window, nullptr);
}

TEST_F(Holders, AnAnswerMayFreeTheView)
{
    juce::Component::SafePointer<juce::Component> watched(window);
    client->answers["clickaction"] = as_atom(-1);
    client->frees_view_at = gensym("clickaction");
    Hand(*view->canvas).click({ 50, 50 });
    EXPECT_FALSE(watched);
}

}
