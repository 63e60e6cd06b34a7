// Runs the jobs of "dsp render".
#include "renderer.h"

#include <kiv/post.h>

#include <cstring>
#include <utility>

#include "boxes.h"
#include "driver_choice.h"
#include "stream.h"

static void send_result(t_symbol* receiver, int32_t result)
{
    if (!receiver || !receiver->thing)
        return;
    t_atom number;
    atom_setlong(&number, result);
    typedmess(receiver->thing, sym::int_, 1, &number);
}

Renderer::Renderer(t_object* owner)
    : m_owner(owner)
    , m_advance(qelem_new(this, [](void* renderer) { static_cast<Renderer*>(renderer)->advance(); }))
{
}

void Renderer::add(Job job)
{
    m_jobs.push_back(std::move(job));
    if (m_jobs.size() == 1)
        qelem_set(m_advance);
}

void Renderer::refuse(t_symbol* receiver, const std::string& reason)
{
    object_error(m_owner, "render: %s", reason.c_str());
    send_result(receiver, 0);
}

void Renderer::cancel_all()
{
    end_stream();
    m_file.reset();
    qelem_unset(m_advance);
    for (auto& job : std::exchange(m_jobs, {}))
        refuse(job.receiver, job.full_name + ": cancelled");
}

// Called to begin the first job, and again when its file wants no more.
void Renderer::advance()
{
    if (!m_file)
        begin(m_jobs.front());
    else
        finish(nullptr);
}

void Renderer::begin(const Job& job)
{
    int32_t channels = highest_output_channel();
    if (channels == 0)
        return finish("there is no output~");
    m_file.emplace(job.full_name, channels, job.rate, job.frames);
    if (!m_file->wants_more())
        return finish(nullptr);
    auto record = [this](Vectors& outputs) {
        m_file->append(outputs);
        if (!m_file->wants_more())
            qelem_set(m_advance);
        return m_file->wants_more();
    };
    int32_t rate = job.rate;
    m_is_running = true;
    m_driver = make_driver(gensym("NonRealTime"), sym::empty);
    object_method(m_driver, gensym("setsr"), &rate);
    if (!m_driver || !stream().open(m_driver, { double(rate), job.vector_size, 0, channels }, record))
        finish("the driver NonRealTime did not start");
}

void Renderer::end_stream()
{
    if (m_driver) {
        stream().close();
        object_free(std::exchange(m_driver, nullptr));
    }
    m_is_running = false;
}

// The receiver comes last, since it may ask for anything.
void Renderer::finish(const char* failure)
{
    end_stream();
    if (int error = failure ? 0 : m_file->commit())
        failure = std::strerror(error);
    m_file.reset();
    auto job = std::move(m_jobs.front());
    m_jobs.pop_front();
    if (!m_jobs.empty())
        qelem_set(m_advance);
    if (failure)
        return refuse(job.receiver, job.full_name + ": " + failure);
    if (!job.receiver)
        object_post(m_owner, "render: %s is written", job.full_name.c_str());
    send_result(job.receiver, 1);
}
