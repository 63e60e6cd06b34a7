// The player's life, its class, and the messages that start and steer cues.
#include "player.h"

#include <kiv/classic.h>
#include <kiv/contents.h>
#include <kiv/convenience.h>
#include <kiv/post.h>

#include <algorithm>
#include <cmath>

static bool is_number(const t_atom& a) { return a.type == ATOM_LONG || a.type == ATOM_FLOAT; }
static int32_t truncated(double number) { return std::abs(number) < 0x1p31 ? int32_t(number) : INT32_MIN; }
static size_t ring_size(const Player::Arguments& a) { return size_t(2 * refill_factor * rounded_buffer_size(a.buffer_size)); }

// [cue list] channels, buffer size, position outlets, name
Player::Arguments::Arguments(kiv::Atoms atoms)
{
    bool names_list = !atoms.empty() && atoms[0].type == ATOM_SYMBOL;
    if (names_list) {
        list_name = atoms[0].s;
        atoms = atoms.subspan(1);
    }
    int32_t* numbers[] = { &channels, &buffer_size, &position_outlets };
    size_t read = 0;
    for (; read < std::min(atoms.size(), std::size(numbers)); ++read) {
        if (is_number(atoms[read]))
            *numbers[read] = atom_getlong(&atoms[read]);
        else if (!names_list || numbers[read] != &position_outlets)
            break;
    }
    if (read == std::size(numbers) && atoms.size() > read && atoms[read].type == ATOM_SYMBOL)
        name = atoms[read].s;
    channels = std::clamp(channels, 1, PlayHead::most_channels);
    position_outlets = std::clamp(position_outlets, 0, 2);
    buffer_size = buffer_size ? buffer_size : usual_buffer_size;
}

Player* Player::create(kiv::Atoms atoms)
{
    Arguments arguments(atoms);
    size_t size = ring_size(arguments);
    auto* ring = static_cast<uint8_t*>(size <= INT32_MAX ? t_getbytes(size) : nullptr);
    auto* x = ring ? kiv::make<Player>(arguments, ring) : nullptr;
    if (!x) {
        t_freebytes(ring, size);
        object_error(nullptr, "out of memory");
        return nullptr;
    }
    x->set_name({ std::exchange(x->m_arguments.name, sym::empty) });
    object_register(sym::box, symbol_unique(), x);
    sym::hash_X->thing = x;
    return x;
}

Player::Player(const Arguments& arguments, uint8_t* ring)
    : cues(this, int32_t(refill_factor * rounded_buffer_size(arguments.buffer_size)))
    , m_arguments(arguments)
    , m_ring(ring)
    , m_playback(this, cues, ring, int64_t(ring_size(arguments)))
{
    m_playback.channels = arguments.channels;
    m_playback.position_outlets = arguments.position_outlets;
    m_playback.list_name = arguments.list_name == sym::empty ? nullptr : arguments.list_name;
    m_playback.engine_rate = sys_getsr();
    z_dsp_setup(this, 2);
    m_done_out = bangout(this);
    for (int32_t i = 0; i < arguments.channels + arguments.position_outlets; ++i)
        outlet_new(this, "signal");
}

void Player::closed()
{
    z_dsp_free(this);
    for (auto* name : { m_arguments.name, sym::hash_X })
        if (name->thing == this)
            name->thing = nullptr;
    {
        std::lock_guard guard(m_lock);
        m_playback.close();
    }
    cues.close();
}

Player::~Player() { t_freebytes(m_ring, ring_size(m_arguments)); }

void Player::set_name(kiv::Optional<t_symbol*> given)
{
    if (m_arguments.name->thing == this)
        m_arguments.name->thing = nullptr;
    auto* name = m_arguments.name = given;
    if (name == sym::empty)
        return;
    if (name->thing)
        object_error(this, "%s: already in use", name->name);
    else
        name->thing = this;
}

Player::Kept Player::state()
{
    std::lock_guard guard(m_lock);
    return { m_arguments.name, cues.state(), m_playback, m_playback.place() };
}

void Player::begin_with(const Kept& kept)
{
    if (m_arguments.name != kept.name)
        set_name({ kept.name });
    with_playback([&](Playback& p) { static_cast<PlaybackSettings&>(p) = kept.settings; });
    if (cues.begin_with(kept.cues) && has_file())
        load_first_cue();
    go_on(kept);
}

// ---- signals -----------------------------------------------------------------------------------------------------------

void Player::dsp(t_signal** signals, int16_t* connections)
{
    bool is_realtime = object_attr_getsym(sym::dsp->thing, names->drivername) != names->non_real_time;
    with_playback([&](Playback& p) {
        p.engine_rate = signals[0]->rate;
        p.is_realtime = is_realtime;
        for (int32_t i = 0; i < p.channels + p.position_outlets; ++i)
            p.outputs[size_t(i)] = signals[2 + i]->vector;
    });
    dsp_add(perform, this, connections[0] ? signals[0]->vector : nullptr, connections[1] ? signals[1]->vector : nullptr,
        signals[0]->n);
}

t_word* Player::perform(t_word* w)
{
    reinterpret_cast<Player*>(w[1])->with_playback([=](Playback& p) {
        p.fill_vector(reinterpret_cast<const float*>(w[2]), reinterpret_cast<const float*>(w[3]), int32_t(w[4]));
    });
    return w + 5;
}

// ---- cues --------------------------------------------------------------------------------------------------------------

void Player::set_speed(double speed)
{
    with_playback([=](Playback& p) { p.set_speed(speed); });
}

void Player::take_int(int32_t number)
{
    t_atom atom { .type = ATOM_LONG, .l = number };
    if (proxy_getinlet(this) == 1)
        set_speed(number);
    else
        play_cues(sym::int_, { &atom, 1 });
}

void Player::take_float(double number)
{
    if (proxy_getinlet(this) == 1)
        set_speed(number);
    else
        take_int(truncated(number));
}

// The elements of a list count as 16-bit numbers, and what is no number as a cue that hardly exists.
static int16_t cue_number_in(const t_atom& a) { return is_number(a) ? int16_t(atom_getlong(&a)) : int16_t(18811); }

static void queue_behind_first(Playback& playback, kiv::Atoms atoms)
{
    int16_t numbers[Playback::most_queued];
    size_t count = std::min(atoms.size(), Playback::most_queued);
    std::ranges::transform(atoms.first(count), numbers, cue_number_in);
    playback.set_queue({ numbers + 1, count - 1 });
}

void Player::take_list(t_symbol*, kiv::Atoms atoms)
{
    if (atoms.empty())
        return;
    if (proxy_getinlet(this) != 1)
        return play_cues(sym::list, atoms);
    with_playback([&](Playback& p) {
        p.set_speed(atoms[0].type == ATOM_FLOAT ? atoms[0].f : cue_number_in(atoms[0]));
        queue_behind_first(p, atoms);
    });
}

// Plays the first cue and queues the others.
void Player::play_cues(t_symbol* selector, kiv::Atoms numbers)
{
    if (m_waiting_changes > 0) {
        defer_low(this, kiv::gimme_method<&Player::play_cues>, selector, int32_t(numbers.size()), numbers.data());
        return;
    }
    int32_t first = selector == sym::list ? cue_number_in(numbers[0]) : numbers[0].l;
    bool is_missing = false;
    t_symbol* list = nullptr;
    with_playback([&](Playback& p) {
        list = p.list_name;
        if (first <= 0)
            p.stop();
        else if (p.play(first))
            p.leave_sustain_loop();
        else
            is_missing = true;
        if (selector == sym::list)
            queue_behind_first(p, numbers);
    });
    if (is_missing && first == 1)
        object_error(this, "no open file");
    else if (is_missing && list)
        object_error(this, "no cue %s", list->name);
    set_update_clock();
}

// The message "NAME number" plays a cue of the "sflist~" of that name.
void Player::play_listed_cue(t_symbol* list, kiv::Atoms atoms)
{
    if (!atoms.empty() && atoms[0].type == ATOM_LONG && atoms[0].l >= 2)
        with_playback([&](Playback& p) { p.play(atoms[0].l, list); });
}

// ---- the class ---------------------------------------------------------------------------------------------------------

template<auto Change, class... Args> void Player::steer(Args... args)
{
    with_playback([&](Playback& p) { Change(p, args...); });
}

static void pause_cue(Playback& p) { p.pause(); }
static void resume_cue(Playback& p) { p.resume(); }
static void set_loop(Playback& p, int32_t is_on) { p.loops = is_on; }
static void set_looped_cue(Playback& p, int32_t number) { p.looped_cue = number < 0 ? -number : number; }
static void set_sustain(Playback& p, int32_t is_on) { p.set_sustain(is_on); }
static void set_palindrome(Playback& p, int32_t is_on) { p.is_palindrome = is_on; }
static void set_repeats_channels(Playback& p, int32_t is_on) { p.repeats_channels = is_on; }
static void set_list(Playback& p, t_symbol* name) { p.list_name = name == sym::empty ? nullptr : name; }
static void set_speed_from(Playback& p, t_symbol*, int32_t argc, t_atom* argv)
{
    if (argc > 0 && is_number(*argv))
        p.set_speed(atom_getfloat(argv));
}
static void ignore_sustain_values(t_object*, double, double) { }      // older patchers send them; they never had an effect

void Player::add_playing_messages(kiv::Class<Player>& c)
{
    c.raw<&Player::dsp>("dsp")
        .on<&Player::take_int>("int")
        .on<&Player::take_float>("float")
        .on<&Player::take_list>("list")
        .on<&Player::play_listed_cue>("anything")
        .on<&Player::set_speed>("speed")
        .on<&Player::set_name>("name")
        .on<&Player::steer<pause_cue>>("pause")
        .on<&Player::steer<resume_cue>>("resume")
        .on<&Player::steer<set_loop, int32_t>>("loop")
        .on<&Player::steer<set_looped_cue, int32_t>>("loopone")
        .on<&Player::steer<set_sustain, int32_t>>("sustain")
        .on<ignore_sustain_values>("setsustain")
        .on<&Player::steer<set_list, kiv::Optional<t_symbol*>>>("set")
        .on<&Player::steer<set_repeats_channels, kiv::Optional<int32_t>>>("modout")
        .raw<&Player::steer<set_palindrome, int32_t>>("looppalin")
        .raw<&Player::steer<set_speed_from, t_symbol*, int32_t, t_atom*>>("speedgimme");
}

void Player::set_up()
{
    names = new PlayerNames;
    kiv::Class<Player> c("wendle32~");
    add_playing_messages(c);
    add_file_messages(c);
    add_reporting_messages(c);
    CueList::add_messages(c);
    kiv::keep_contents<&Player::state, &Player::begin_with>(c);
    auto mark = [&](const char* message, const char* name) {
        object_addattr_parse(class_getmethod_object(c.get(), gensym(message)), name, sym::long_, 0, "1");
    };
    for (auto* message : { "sustain", "setsustain", "getplaystate", "toggleplay", "pos", "ff", "rw", "__controller__" })
        mark(message, "undocumented");
    mark("(mouse)", "documentable");
    class_dspinit(c.get());
}

int kiv_main(void*)
{
    Player::set_up();
    return 0;
}
