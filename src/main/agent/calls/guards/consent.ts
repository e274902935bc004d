import { questionAbout, wholeCall } from '../../../tools/consent/questionAbout'
import { runningTask } from '../../task/runningTasks'
import { type Guard, run } from './Guard'

/** Asks the user if the call always requires it, or if the task's agent may only read without asking. */
export const consent: Guard = async ({ args, tool, context }, { task }) => {
  if (!tool) return run // the registry rejects the call
  const running = runningTask(context.taskId)
  const question = await questionAbout(
    { tool, args, context },
    {
      said: running?.said ?? [],
      repositories: (await running?.repositories) ?? [],
    },
  )
  if (question) return { kind: 'ask', ...question, isDestructive: true }
  if (task.config.autoApproveTools || tool.securityLevel === 'low') return run
  const reason = '这个智能体在写入和运行之前先征得你的同意'
  return { kind: 'ask', reason, subject: wholeCall(tool, args), isDestructive: false }
}
