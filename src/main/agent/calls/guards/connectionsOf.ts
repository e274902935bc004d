import { untilStopped } from '../../../base/processes/untilStopped'
import { WorkClock } from '../../../base/processes/WorkClock'
import { withTimeout } from '../../../base/processes/withTimeout'
import { approvalMs } from '../../../../shared/agent/approvalMs'
import { wholeCall } from '../../../tools/consent/questionAbout'
import { mayConnectTo } from '../../../tools/consent/questionAboutReach'
import { isHost, wishTexts } from '../../../tools/commands/sandbox/wishes'
import type { ConnectionDecision, ToolContext } from '../../../tools/registry/types'
import { mayRunProgramsOf } from '../../../workspace/trust/trust'
import { askAboutHost } from '../../task/questions/approvals'
import { runningTask } from '../../task/runningTasks'
import type { Task } from '../../task/Task'
import type { PreparedCall } from '../PreparedCall'

/** Whether the commands of a task may connect to a host without asking. */
export async function mayReach(host: string, task: Task, workspace: string): Promise<boolean> {
  if (!isHost(host)) return task.permissions.hosts.includes(host)
  const isTrusted = workspace !== '' && (await mayRunProgramsOf(workspace))
  const repositories = isTrusted ? await task.repositories : []
  const { said, permissions } = task
  return mayConnectTo(host, { said, repositories, permissions, workspace })
}

/**
 * Lets the programs of a running call connect to hosts that the user knows of, and asks about all others. The call's time
 * limit is paused meanwhile. Servers and scheduled runs don't wait: their connection fails, and the next one works after
 * the user has agreed.
 */
export function connectionsOf({
  id,
  name,
  args,
  tool,
  context,
}: PreparedCall): Pick<ToolContext, 'mayConnect' | 'clock'> {
  const task = runningTask(context.taskId)
  if (!task || !tool) return {}
  const clock = new WorkClock()
  const { isUnattended } = task.request.context
  const workspace = context.workspacePath ?? ''
  const declined = new Set<string>()

  const ask = async (host: string, left: AbortSignal, stopped: AbortSignal): Promise<ConnectionDecision> => {
    const [wish, failure] = wishTexts(host)
    const reason = isUnattended
      ? `按时运行时没有人可以回答，所以命令没有${failure}`
      : left.aborted
        ? `在后台运行的命令要${wish}，这一次没有${failure}`
        : `命令正在运行，要${wish}`
    const request = { taskId: task.taskId, toolCallId: id, toolName: name, args, reason, isDestructive: true }
    const question = { ...request, subject: wholeCall(tool, args), losesNothing: true }
    const answer = askAboutHost(question, host, task, isUnattended ? undefined : stopped)
    void answer.then((isAllowed) => isAllowed === false && declined.add(host))
    if (isUnattended || left.aborted) return 'unanswered'
    const isAllowed = await clock.during(withTimeout(untilStopped(answer, left), approvalMs(true)))
    if (isAllowed === true) return 'allowed'
    return isAllowed === false ? 'refused' : 'unanswered'
  }

  const mayConnect: ToolContext['mayConnect'] = async (host, { left, stopped }) => {
    if (await mayReach(host, task, workspace)) return 'allowed'
    return declined.has(host) ? 'refused' : ask(host, left, stopped)
  }
  return { mayConnect, clock }
}
