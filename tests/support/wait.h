// Waiting for something that another thread does.
#pragma once

#include <chrono>
#include <thread>

/** Looks every few milliseconds; false when it has not come true within a generous time. */
template <typename Condition>
bool waitUntil(Condition condition)
{
    auto end = std::chrono::steady_clock::now() + std::chrono::seconds(20);
    while (!condition()) {
        if (std::chrono::steady_clock::now() > end)
            return false;
        std::this_thread::sleep_for(std::chrono::milliseconds(2));
    }
    return true;
}
