/*
 * Runs submitted functions on a fixed set of threads, with one mutex guarding the queue, the table
 * of tasks and the stop flag. A submitted task enters both queue and table; a worker takes it off
 * the queue, runs it and marks it in the table, and whoever waits for it removes the entry.
 * Destroying the pool sets the flag, joins the workers and only then frees the memory.
 */
#include "common/task_pool.h"

#include <algorithm>
#include <condition_variable>
#include <deque>
#include <mutex>
#include <new>
#include <unistd.h>
#include <unordered_map>

#include "common/thread.h"

class TaskPool {
public:
    explicit TaskPool(MemMgrHandle manager) : manager(manager) {}

    bool start(uint32_t workers) {
        while (count < workers) {
            threads[count] = createThread(work, this);
            if (!threads[count]) return false;
            // Counted only once the thread has started, so stop() joins just those that exist.
            ++count;
        }
        return true;
    }

    int32_t submit(TaskFunction function, void* argument) {
        const std::lock_guard lock(mutex);
        if (queue.size() == queue_limit) return -4;
        const int32_t id = next_id;
        finished.emplace(id, false);
        try {
            queue.push_back({function, argument, id});
        } catch (...) {
            finished.erase(id);
            throw;
        }
        // Starts again at 0 before INT32_MAX, so ids stay apart from the negative error codes.
        next_id = id == INT32_MAX - 1 ? 0 : id + 1;
        queued.notify_one();
        return id;
    }

    int32_t wait(int32_t id) {
        std::unique_lock lock(mutex);
        // The entry is looked up anew after each wake-up, because the lock was open meanwhile: of
        // two threads waiting for one id, the first gets 0 and the other −1.
        for (;; done.wait(lock)) {
            const auto task = finished.find(id);
            if (task == finished.end()) return -1;
            if (!task->second) continue;
            finished.erase(task);
            return 0;
        }
    }

    bool stop() {
        {
            // The lock must be open again before the joins, as workers need it to see the flag and
            // leave.
            const std::lock_guard lock(mutex);
            if (stopping) return false;
            stopping = true;
        }
        queued.notify_all();
        for (uint32_t i = 0; i < count; ++i) {
            joinThread(threads[i]);
            releaseThread(threads[i]);
        }
        return true;
    }

    static constexpr uint32_t most_workers = 16;
    const MemMgrHandle manager;
    uint32_t count = 0;

private:
    static void* work(void* pool) {
        static_cast<TaskPool*>(pool)->run();
        return nullptr;
    }

    void run() {
        std::unique_lock lock(mutex);
        for (;;) {
            queued.wait(lock, [&] { return stopping || !queue.empty(); });
            if (stopping) return;
            const Task task = queue.front();
            queue.pop_front();
            // Other workers and submitters can go on while the task runs.
            lock.unlock();
            task.function(task.argument);
            lock.lock();
            finished.find(task.id)->second = true;
            // Waiters for different ids share this condition; waking just one could pick the wrong
            // one.
            done.notify_all();
        }
    }

    struct Task {
        TaskFunction function;
        void* argument;
        int32_t id;
    };
    static constexpr size_t queue_limit = 32;

    std::mutex mutex;
    std::condition_variable queued, done;
    std::deque<Task> queue;
    std::unordered_map<int32_t, bool> finished;   // every task that nobody has waited for yet
    int32_t next_id = 0;
    bool stopping = false;
    ThreadHandle threads[most_workers] = {};
};

namespace {
void release(TaskPool* pool) {
    // Copied first, because the destructor ends the life of the member.
    const MemMgrHandle manager = pool->manager;
    pool->~TaskPool();
    MMemFree(manager, pool);
}
}

TaskPool* TaskPool_Create(MemMgrHandle manager, uint32_t workers) {
    void* const block = MMemAlloc(manager, sizeof(TaskPool));
    if (!block) return nullptr;
    TaskPool* pool;
    try {
        pool = new (block) TaskPool(manager);
    } catch (const std::bad_alloc&) {
        MMemFree(manager, block);
        return nullptr;
    }
    // A sysconf failure, −1, becomes 1. With 4 processors a request for 8 comes to 4 threads; with
    // 64, a request for 40 comes to 16.
    const long configured = std::clamp(sysconf(_SC_NPROCESSORS_CONF), 1L, long{TaskPool::most_workers});
    const long online = std::max(sysconf(_SC_NPROCESSORS_ONLN), 1L);
    if (pool->start(uint32_t(std::min(workers ? long{workers} : online, configured)))) return pool;
    // Threads that did start still use the pool, so they are joined before its memory goes.
    pool->stop();
    release(pool);
    return nullptr;
}

int32_t TaskPool_Submit(TaskPool* pool, TaskFunction function, void* argument) {
    if (!pool || !function) return -1;
    try {
        return pool->submit(function, argument);
    } catch (const std::bad_alloc&) {
        return -4;
    }
}

int32_t TaskPool_Wait(TaskPool* pool, int32_t task) { return pool ? pool->wait(task) : -1; }

int32_t TaskPool_Destroy(TaskPool* pool) {
    if (!pool) return -1;
    if (!pool->stop()) return -3;
    release(pool);
    return 0;
}

int32_t TaskPool_WorkerCount(const TaskPool* pool) { return pool ? int32_t(pool->count) : 0; }
