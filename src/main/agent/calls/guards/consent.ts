import { questionAbout, wholeCall } from '../../../tools/consent/questionAbout'
import { runningTask } from '../../task/runningTasks'
import { type Guard, run } from './Guard'
import { shouldAutoApprove } from './shouldAutoApprove'

/**
 * Asks the user if the call requires it in any case, or if the task's approval level is lower than the tool's security
 * level.
 */
export const consent: Guard = async ({ name, args, tool, context }, { task, toolRegistry, llmProvider }) => {
  if (!tool) return run // the registry rejects the call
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
