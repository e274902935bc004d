import { isSubPath } from '../../../base/files/paths'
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
}

export const questionTimeoutMs = 180_000

/**
 * If a call was refused because its path is outside the task's folders, asks the user whether the task may use the
 * folder. Each folder is asked for once, and the workspace stays the same.
 */
export async function askForFolders(state: LoopState, run: LoopRun): Promise<LoopState> {
  const { workspacePath, allowedPaths, toolExecutions } = run.task
  const refusedIn = (records: typeof toolExecutions) =>
    records.flatMap(({ refusedPath }) => (refusedPath && folderToOpen(refusedPath)) || [])
  const asked = [...refusedIn(toolExecutions), ...state.askedFolders.map(({ path }) => path)]
  let next = state
  for (const folder of refusedIn(state.records)) {
    if (isPathAllowed(folder, workspacePath, allowedPaths) || asked.some((path) => isSubPath(path, folder)))
      continue
    asked.push(folder)
    next = await askFor(folder, next, run)
  }
  return next
}

async function askFor(path: string, state: LoopState, { decisionMgr }: LoopRun): Promise<LoopState> {
  const { choiceIndex } = await decisionMgr.requestDecision({
    type: 'step_confirm',
    question: `📂 任务需要用到工作区之外的这个文件夹，允许读取和修改它吗？\n${path}`,
    options: ['允许', '不允许'],
    timeout: { ms: questionTimeoutMs, notice: `任务不使用 ${path}` },
  })
  const isOpen = choiceIndex === 0
  // The sandbox can only give access to existing folders.
  const isCreated = isOpen && isSandboxOn() && createInAdvance([`${path}/`]).length > 0
  const content = isOpen
    ? `用户允许任务读取和修改 ${path}${isCreated ? '（已创建这个空文件夹）' : ''}：被拒绝的操作现在可以做了。当前目录没有改变。`
    : `用户没有允许使用 ${path}。请只在任务的文件夹里工作；做不到的部分如实说明。`
  const askedFolders = [...state.askedFolders, { path, isOpen }]
  return withMessage({ ...state, askedFolders }, { role: 'user', content })
}
