// Gives back what a function has borrowed (a frame, a mapping, a descriptor) when its scope ends,
// so that an early return is safe.
//
//     dsp::Cleanup giveBack([&] { handle->PutBlit(handle, &frame); });
#pragma once

#include <utility>

namespace dsp {

template <typename Action>
class Cleanup {
public:
    explicit Cleanup(Action action) : action_(std::move(action)) {}
    /** Not noexcept: a cancelled thread may end in the action, which must not end the process. */
    ~Cleanup() noexcept(false)
    {
        if (active_)
            action_();
    }
    Cleanup(const Cleanup &) = delete;
    Cleanup &operator=(const Cleanup &) = delete;

    /** The thing stays with the function's result: nothing is given back. */
    void dismiss() { active_ = false; }

private:
    Action action_;
    bool active_ = true;
};

} // namespace dsp
