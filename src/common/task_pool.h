// A few threads that work through a queue.
//
//     TaskPool* pool = TaskPool_Create(nullptr, 8);
//     int task = TaskPool_Submit(pool, run, &argument);     // -4: 32 tasks are queued already
//     TaskPool_Wait(pool, task);                            // once for each task, in any order, from any thread
//     TaskPool_Destroy(pool);                               // running tasks end, queued ones never start
//
// Tasks start in the order in which they came. What a task throws would end the process.
#pragma once
#include <cstdint>

#include "platform/memory.h"

class TaskPool;
using TaskFunction = void* (*)(void*);

// At most 16 threads, and no more than there are processors; 0 asks for as many as are online. Null: no memory,
// or no thread.
TaskPool* TaskPool_Create(MemMgrHandle manager, uint32_t workers);
int32_t TaskPool_Submit(TaskPool* pool, TaskFunction function, void* argument);
int32_t TaskPool_Wait(TaskPool* pool, int32_t task);   // -1: no such task, or somebody has waited for it
int32_t TaskPool_Destroy(TaskPool* pool);              // -3: under way already
int32_t TaskPool_WorkerCount(const TaskPool* pool);
