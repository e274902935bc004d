import { questionAbout, wholeCall } from '../../../tools/consent/questionAbout'
import { runningTask } from '../../task/runningTasks'
import { type Guard, run } from './Guard'
import { shouldAutoApprove } from './shouldAutoApprove'

/** Asks what every call must ask, and else only where the agent is to do little alone. */
export const consent: Guard = async ({ name, args, tool, context }, { task, toolRegistry, llmProvider }) => {
  if (!tool) return run // the registry refuses it
  const running = runningTask(context.taskId)
  const question = await questionAbout(
    { tool, args, context },
    {
      said: [...(running?.said ?? []), llmProvider.config.baseUrl],
      repositories: (await running?.repositories) ?? [],
    },
  )
  if (question) return { kind: 'ask', ...question, isDestructive: true }
  if (shouldAutoApprove(name, task.config.autoApproveLevel, toolRegistry)) return run
  const reason = '这个智能体在写入和运行之前先征得你的同意'
  return { kind: 'ask', reason, subject: wholeCall(tool, args), isDestructive: false }
}
