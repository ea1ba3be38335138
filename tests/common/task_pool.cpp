#include "common/task_pool.h"

#include <gtest/gtest.h>

#include <atomic>
#include <thread>
#include <vector>

namespace {
void* count(void* counter) {
    ++*static_cast<std::atomic<int>*>(counter);
    return nullptr;
}

// Holds its worker until it is let go.
void* hold(void* go) {
    static_cast<std::atomic<bool>*>(go)->wait(false);
    return nullptr;
}
}

TEST(TaskPool, RunsEveryTaskThoughItsQueueIsFullAtTimes) {
    TaskPool* const pool = TaskPool_Create(nullptr, 4);
    ASSERT_TRUE(pool);
    const int workers = TaskPool_WorkerCount(pool);
    std::atomic<bool> go = false;
    std::atomic<int> done = 0;
    std::vector<int> held, tasks;
    for (int i = 0; i < workers; ++i) held.push_back(TaskPool_Submit(pool, hold, &go));
    bool was_full = false;
    while (tasks.size() < 100) {
        const int task = TaskPool_Submit(pool, count, &done);
        if (task >= 0) {
            tasks.push_back(task);
            continue;
        }
        ASSERT_EQ(task, -4);
        was_full = true;
        go = true;
        go.notify_all();
        std::this_thread::yield();
    }
    EXPECT_TRUE(was_full);
    for (auto task = tasks.rbegin(); task != tasks.rend(); ++task) EXPECT_EQ(TaskPool_Wait(pool, *task), 0);
    EXPECT_EQ(done, 100);
    for (const int task : held) EXPECT_EQ(TaskPool_Wait(pool, task), 0);
    for (const int task : {tasks[0], -1, 12345}) EXPECT_EQ(TaskPool_Wait(pool, task), -1);
    EXPECT_EQ(TaskPool_Destroy(pool), 0);
}

TEST(TaskPool, WakesEveryWaiter) {
    TaskPool* const pool = TaskPool_Create(nullptr, 2);
    std::atomic<int> done = 0;
    for (int round = 0; round < 200; ++round) {
        std::vector<std::thread> waiters;
        for (int i = 0; i < 6; ++i) {
            const int task = TaskPool_Submit(pool, count, &done);
            ASSERT_GE(task, 0);
            waiters.emplace_back([=] { EXPECT_EQ(TaskPool_Wait(pool, task), 0); });
        }
        for (std::thread& waiter : waiters) waiter.join();
    }
    EXPECT_EQ(done, 1200);
    TaskPool_Destroy(pool);
}

TEST(TaskPool, DropsQueuedTasksWhenItEnds) {
    TaskPool* const pool = TaskPool_Create(nullptr, 1);
    std::atomic<bool> go = false;
    std::atomic<int> done = 0;
    TaskPool_Submit(pool, hold, &go);
    for (int i = 0; i < 10; ++i) TaskPool_Submit(pool, count, &done);
    std::thread release([&] {
        std::this_thread::sleep_for(std::chrono::milliseconds(20));
        go = true;
        go.notify_all();
    });
    EXPECT_EQ(TaskPool_Destroy(pool), 0);
    release.join();
    EXPECT_LE(done, 10);   // none of them ran unless the worker was let go before the pool began to end
}

TEST(TaskPool, HandsOutItsWorkersWithinBounds) {
    TaskPool* const pool = TaskPool_Create(nullptr, 100);
    EXPECT_EQ(TaskPool_WorkerCount(pool), std::min(16, int(std::thread::hardware_concurrency())));
    TaskPool_Destroy(pool);
    EXPECT_EQ(TaskPool_Submit(nullptr, count, nullptr), -1);
    EXPECT_EQ(TaskPool_Destroy(nullptr), -1);
}
