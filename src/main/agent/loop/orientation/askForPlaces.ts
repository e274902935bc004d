import { createInAdvance } from '../../../tools/commands/sandbox/createInAdvance'
import { accessFor } from '../../../tools/commands/sandbox/places'
import { folderToOpen } from '../../../workspace/locate/folderToOpen'
import { runningTask } from '../../task/runningTasks'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'
import { questionTimeoutMs, wasAsked } from './askForFolders'

/**
 * If the sandbox has blocked a command's access to a path that can't be a workspace, such as a program's settings, asks
 * the user whether the task's commands may access exactly this path.
 */
export async function askForPlaces(state: LoopState, run: LoopRun): Promise<LoopState> {
  let next = state
  for (const [at, { refusedPath, isBlocked }] of state.records.entries()) {
    const wanted = isBlocked && refusedPath && !folderToOpen(refusedPath) && accessFor(refusedPath)
    if (wanted && !next.askedFolders.some((one) => one.path === wanted.place && wasAsked(one, at)))
      next = await askFor(wanted, next, run)
  }
  return next
}

async function askFor(
  { use, place }: NonNullable<ReturnType<typeof accessFor>>,
  state: LoopState,
  { decisionMgr, task }: LoopRun,
): Promise<LoopState> {
  const isReading = use === 'reads'
  const { choiceIndex, timedOut } = await decisionMgr.requestDecision({
    type: 'step_confirm',
    question: `🔒 沙箱挡住了一条命令。允许这个任务的命令${isReading ? '读取' : '读取和修改'}这里吗？\n${place}`,
    options: ['允许', '不允许'],
    timeout: { ms: questionTimeoutMs, notice: `命令不使用 ${place}` },
  })
  const isAllowed = choiceIndex === 0
  if (isAllowed) {
    const permissions = runningTask(task.taskId)?.permissions
    permissions?.[use].push(place)
    if (permissions) permissions.openSecrets = [...(permissions.openSecrets ?? []), place]
    createInAdvance([place])
  }
  const content = isAllowed
    ? `用户允许命令${isReading ? '读取' : '读取和修改'} ${place}：请把没有完成的部分再执行一次。`
    : timedOut
      ? `没有人回答命令是否可以使用 ${place}。先做不需要它的部分；之后仍然需要它时，再试一次就会重新询问。`
      : `用户没有允许命令使用 ${place}。请换一种做法；做不到的部分如实说明。`
  const unansweredAfter = timedOut ? state.records.length : undefined
  const askedFolders = [...state.askedFolders, { path: place, isOpen: false, unansweredAfter }]
  return withMessage({ ...state, askedFolders }, { role: 'user', content })
}
