/*
 * Tests the task pool through its whole life: create, submit, wait, destroy. Tasks either count
 * themselves or hold a worker at a Gate, which lets a test fill the queue or end the pool at a
 * known moment. Results come back as status numbers, negative ones for refusals.
 */
#include "common/task_pool.h"

#include <gtest/gtest.h>
#include <unistd.h>

#include <algorithm>
#include <atomic>
#include <future>
#include <thread>
#include <vector>

namespace {
void* count(void* counter) {
    ++*static_cast<std::atomic<int>*>(counter);
    return nullptr;
}

// Holds workers until it is opened.
struct Gate {
    std::atomic<bool> reached = false, is_open = false;

    void open() {
        is_open = true;
        is_open.notify_all();
    }
};
// Reports that a worker has arrived, then blocks until the gate opens. If it is open already,
// wait(false) returns at once, so one gate serves several tasks.
void* hold(void* gate) {
    Gate& here = *static_cast<Gate*>(gate);
    here.reached = true;
    here.reached.notify_all();
    here.is_open.wait(false);
    return nullptr;
}
}

TEST(TaskPool, RunsEveryTaskThoughItsQueueIsFullAtTimes) {
    TaskPool* const pool = TaskPool_Create(nullptr, 4);
    ASSERT_TRUE(pool);
    const int workers = TaskPool_WorkerCount(pool);
    Gate gate;
    std::atomic<int> done = 0;
    std::vector<int> held, tasks;
    // One held task for each worker, so that nobody empties the queue and it has to fill up. The
    // pool is asked for its number of workers because it may have fewer than the 4 requested.
    for (int i = 0; i < workers; ++i) held.push_back(TaskPool_Submit(pool, hold, &gate));
    bool was_full = false;
    while (tasks.size() < 100) {
        const int task = TaskPool_Submit(pool, count, &done);
        if (task >= 0) {
            tasks.push_back(task);
            continue;
        }
        // -4 means that the queue is full. The task was not taken, so the loop submits again until
        // 100 are in.
        ASSERT_EQ(task, -4);
        was_full = true;
        gate.open();
        std::this_thread::yield();
    }
    EXPECT_TRUE(was_full);
    // Waiting from the last to the first shows that the status of a finished task is kept until
    // someone asks for it.
    for (auto task = tasks.rbegin(); task != tasks.rend(); ++task) EXPECT_EQ(TaskPool_Wait(pool, *task), 0);
    EXPECT_EQ(done, 100);
    for (const int task : held) EXPECT_EQ(TaskPool_Wait(pool, task), 0);
    // A task can be waited for once; tasks[0] has been already.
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
        // A waiter that misses its wake-up would hang this join. 200 rounds of 6 tasks make the
        // 1200 below.
        for (std::thread& waiter : waiters) waiter.join();
    }
    EXPECT_EQ(done, 1200);
    TaskPool_Destroy(pool);
}

TEST(TaskPool, DropsQueuedTasksWhenItEnds) {
    TaskPool* const pool = TaskPool_Create(nullptr, 1);
    Gate gate;
    std::atomic<int> done = 0;
    TaskPool_Submit(pool, hold, &gate);
    for (int i = 0; i < 10; ++i) TaskPool_Submit(pool, count, &done);
    // The worker must have taken the held task before the end begins; otherwise that task could be
    // dropped with the rest, and nothing would keep the first end waiting.
    gate.reached.wait(false);
    // Two threads end it. One waits for the worker; the other hears that the end is under way, and opens the gate.
    const auto end = [&] {
        const int status = TaskPool_Destroy(pool);
        if (status == -3) gate.open();
        return status;
    };
    // It has to be a real thread: a deferred call would run only at get(), and end() below would
    // wait for a gate that nobody opens.
    std::future<int> other = std::async(std::launch::async, end);
    const int here = end();
    // Either thread may come first, so the two statuses are compared in sorted order.
    EXPECT_EQ(std::minmax({here, other.get()}), std::pair(-3, 0));
    EXPECT_EQ(done, 0);
}

TEST(TaskPool, HandsOutItsWorkersWithinBounds) {
    TaskPool* const pool = TaskPool_Create(nullptr, 100);
    // 100 workers are asked for; the pool stops at 16 or at the number of configured processors,
    // whichever is less.
    EXPECT_EQ(TaskPool_WorkerCount(pool), std::min(16, int(sysconf(_SC_NPROCESSORS_CONF))));
    TaskPool_Destroy(pool);
    EXPECT_EQ(TaskPool_Submit(nullptr, count, nullptr), -1);
    EXPECT_EQ(TaskPool_Destroy(nullptr), -1);
}
