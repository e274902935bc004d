import { join } from 'node:path'
import { cloudPaths } from '../../../shared/deployment'
import { isTextRecord } from '../../../shared/record'
import { readJson } from '../../base/files/jsonFile'
import { Refusal, type Call, type Route } from './routes'

const mostTasks = 4

/** How many tasks may run at once, what they owe (nothing), and prompts that this installation replaces. */
export function taskRoutes(folder: string): Route[] {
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
    {
      method: 'GET',
      path: `${cloudPaths.prompts}/:name`,
      access: 'key',
      answer: async ({ params }) => {
        const prompts = await readJson(join(folder, 'prompts.json'), isTextRecord)
        const content = new Map(Object.entries(prompts ?? {})).get(params.name ?? '')
        if (content === undefined) throw new Refusal(404, '没有这个提示词')
        return { content }
      },
    },
  ]
}

async function readTaskId(call: Call): Promise<string> {
  const { taskId } = await call.readBody()
  if (typeof taskId !== 'string' || !taskId) throw new Refusal(400, '缺少任务编号')
  return taskId
}
