/*
 * Answers task requests on the local service: a POST takes a slot under a task id, a DELETE frees
 * it, and settling returns the id with zero credits. The ids live in memory, in a set that belongs
 * to one call of `taskRoutes`, so a new list of routes starts with all slots free.
 */
import { cloudPaths } from '../../../shared/deployment'
import { HttpError, type Call, type Route } from './routes'

const maxTasks = 4

/** Routes that limit the number of parallel tasks and settle their costs, which are always 0. */
export function taskRoutes(): Route[] {
  const running = new Set<string>()
  return [
    {
      method: 'POST',
      path: cloudPaths.taskSlots,
      access: 'key',
      handle: async (call) => {
        const taskId = await readTaskId(call)
        // A task that already holds a slot passes even at the limit, so repeating a POST is
        // harmless. With four ids held, a fifth gets 429. No `await` separates this check from
        // `add`, so parallel requests can't exceed the limit.
        if (!running.has(taskId) && running.size >= maxTasks)
          throw new HttpError(429, `同时运行的任务已达 ${maxTasks} 个，请等其中一个结束后再试`)
        running.add(taskId)
      },
    },
    {
      method: 'DELETE',
      path: `${cloudPaths.taskSlots}/:taskId`,
      access: 'key',
      handle: ({ params }) => void running.delete(params.taskId ?? ''),
    },
    {
      method: 'POST',
      path: cloudPaths.settleTask,
      access: 'key',
      handle: async (call) => ({ taskId: await readTaskId(call), credits: 0 }),
    },
  ]
}

async function readTaskId(call: Call): Promise<string> {
  const { taskId } = await call.readBody()
  if (typeof taskId !== 'string' || !taskId) throw new HttpError(400, '缺少任务编号')
  return taskId
}
