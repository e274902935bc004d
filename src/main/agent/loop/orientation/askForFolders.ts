import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { isSubPath } from '../../../base/files/paths'
import { skillLibrary } from '../../../base/program/appFolders'
import { isPathAllowed } from '../../../workspace/folders/pathRules'
import { createInAdvance } from '../../../tools/commands/sandbox/createInAdvance'
import { isSandboxOn } from '../../../tools/commands/sandbox/sandbox'
import { folderToOpen } from '../../../workspace/locate/folderToOpen'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'

/** A folder outside the workspace for which the user was asked for permission. */
export interface AskedFolder {
  path: string
  isOpen: boolean
  /** If nobody has answered, the number of calls until then. A later call may ask again. */
  unansweredAfter?: number
}

/** Whether the user was already asked for a folder because of the call with this index, or an earlier one. */
export const wasAsked = ({ unansweredAfter = Infinity }: Partial<AskedFolder>, call: number): boolean =>
  call < unansweredAfter

export const questionTimeoutMs = 180_000

/**
 * If a call was refused because its path is outside the task's folders, asks the user whether the task may use the
 * folder. Each folder is asked for once, and the workspace stays the same.
 */
export async function askForFolders(state: LoopState, run: LoopRun): Promise<LoopState> {
  const { workspacePath, allowedPaths, toolExecutions } = run.task
  const folderFor = ({ refusedPath }: ToolExecutionRecord) => refusedPath && folderToOpen(refusedPath)
  const askedBefore = toolExecutions.flatMap((record) => folderFor(record) || []).map((path) => ({ path }))
  let next = state
  for (const [at, record] of state.records.entries()) {
    const folder = folderFor(record)
    if (!folder || isPathAllowed(folder, workspacePath, allowedPaths)) continue
    const asked = [...askedBefore, ...next.askedFolders]
    if (!asked.some((one) => isSubPath(one.path, folder) && wasAsked(one, at)))
      next = await askFor(folder, next, run)
  }
  return next
}

async function askFor(path: string, state: LoopState, { decisionMgr }: LoopRun): Promise<LoopState> {
  const { choiceIndex, timedOut } = await decisionMgr.requestDecision({
    type: 'step_confirm',
    question: `📂 ${path === skillLibrary() ? '任务要修改你的技能库，以后的任务会照里面的技能做事。允许吗？' : '任务需要用到工作区之外的这个文件夹，允许读取和修改它吗？'}\n${path}`,
    options: ['允许', '不允许'],
    timeout: { ms: questionTimeoutMs, notice: `任务不使用 ${path}` },
  })
  const isOpen = choiceIndex === 0
  // The sandbox can only give access to existing folders.
  const isCreated = isOpen && isSandboxOn() && createInAdvance([`${path}/`]).length > 0
  const content = isOpen
    ? `用户允许任务读取和修改 ${path}${isCreated ? '（已创建这个空文件夹）' : ''}：被拒绝的操作现在可以做了。当前目录没有改变。`
    : timedOut
      ? `没有人回答是否可以使用 ${path}。先在任务的文件夹里做能做的；之后仍然需要它时，再试一次就会重新询问。`
      : `用户没有允许使用 ${path}。请只在任务的文件夹里工作；做不到的部分如实说明。`
  const unansweredAfter = timedOut ? state.records.length : undefined
  const askedFolders = [...state.askedFolders, { path, isOpen, unansweredAfter }]
  return withMessage({ ...state, askedFolders }, { role: 'user', content })
}
