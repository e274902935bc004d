import { cloudPaths } from '../../../shared/deployment'
import { Refusal, type Call, type Route } from './routes'

const mostTasks = 4

/** How many tasks may run at once, and what they owe: nothing. */
export function taskRoutes(): Route[] {
  const running = new Set<string>()
  return [
    {
      method: 'POST',
      path: cloudPaths.taskSlots,
      access: 'key',
      answer: async (call) => {
        const taskId = await readTaskId(call)
        if (!running.has(taskId) && running.size >= mostTasks)
          throw new Refusal(429, `同时运行的任务已达 ${mostTasks} 个，请等其中一个结束后再试`)
        running.add(taskId)
      },
    },
    {
      method: 'DELETE',
      path: `${cloudPaths.taskSlots}/:taskId`,
      access: 'key',
      answer: ({ params }) => void running.delete(params.taskId ?? ''),
    },
    {
      method: 'POST',
      path: cloudPaths.settleTask,
      access: 'key',
      answer: async (call) => ({ taskId: await readTaskId(call), credits: 0 }),
    },
  ]
}

async function readTaskId(call: Call): Promise<string> {
  const { taskId } = await call.readBody()
  if (typeof taskId !== 'string' || !taskId) throw new Refusal(400, '缺少任务编号')
  return taskId
}
