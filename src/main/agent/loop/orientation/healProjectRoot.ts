import { dirname } from 'node:path'
import { isFolder } from '../../../base/files/fileEntry'
import { expandHomePath } from '../../../base/files/paths'
import { textOf } from '../../../models/request/messageContent'
import { mayBeWorkedIn } from '../../../workspace/folders/pathRules'
import { isMetaOrLogDir } from '../../../workspace/locate/isMetaOrLogDir'
import { searchProjectRootDeterministically } from '../../../workspace/locate/searchProjectRootDeterministically'
import { foundProjectMessage } from '../../prompts/corrections/foundProjectMessage'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'
import { mayMoveTo } from './mayMoveTo'
import { collectNpmErrorContext } from './npmErrors'
import { conversationText, newMessages, type Orientation } from './Orientation'
import { resolveProjectRootWithLLM } from './resolveProjectRootWithLLM'

const maxAttempts = 3
const refusedPath = /已拒绝执行：(.+?)（当前工作区|(\S+) 超出工作区范围/g

/**
 * Moves the work into the real project when it has strayed into a folder of logs, as npm's errors invite to, or
 * wants to work outside its workspace.
 */
export async function healProjectRoot(state: LoopState, run: LoopRun): Promise<LoopState> {
  const { orientation, memory } = state
  const isLost = isMetaOrLogDir(run.task.workspacePath) || isMetaOrLogDir(memory.currentCwd)
  if (orientation.projectRoot || orientation.hasGivenUp || !(isLost || wantsToWorkElsewhere(state)))
    return state
  const rootResolveAttempts = orientation.rootResolveAttempts + 1
  const asked = withOrientation(state, { rootResolveAttempts })
  const named = await askForFolder(asked, run)
  if (named) {
    const moved = await moveTo(
      named.projectRoot,
      asked,
      run,
      `：${isLost ? '检测到工作目录为日志/元数据目录，' : ''}LLM 分析出真实项目根 ${named.projectRoot}（${named.reason}）`,
    )
    if (moved) return moved
  }
  run.stream.emitOperation('🧠 路径自愈：LLM 未能确认真实项目根，本次降级为规则解析')
  if (rootResolveAttempts < maxAttempts) return asked
  const wrongDir = memory.currentCwd || run.task.workspacePath
  const found = await searchProjectRootDeterministically({
    wrongDir,
    conversationText: conversationText(state),
  })
  const moved =
    found &&
    (await moveTo(found, asked, run, `（确定性兜底）：LLM 三次未果，已从本地搜索确认真实项目根 ${found}`))
  if (moved) return moved
  run.stream.emitOperation('🧠 路径自愈：LLM 与本地搜索均未能定位真实项目根，已尽力降级为规则解析')
  return withOrientation(asked, { hasGivenUp: true })
}

async function askForFolder(state: LoopState, { task, llmProvider, signal }: LoopRun) {
  try {
    return await resolveProjectRootWithLLM(llmProvider, {
      goal: task.goal,
      workspacePath: task.workspacePath,
      currentCwd: state.memory.currentCwd,
      errorContext: collectNpmErrorContext(task.messages, task.goal),
      conversationText: conversationText(state),
      signal,
    })
  } catch (error) {
    signal.throwIfAborted()
    console.warn('[execute.node] 路径自愈 LLM 调用失败，降级为规则解析', error)
    return undefined
  }
}

/** Nothing when the work may not move there. */
async function moveTo(
  root: string,
  state: LoopState,
  run: LoopRun,
  notice: string,
): Promise<LoopState | undefined> {
  const consent = await mayMoveTo(root, run)
  if (consent === 'no') return undefined
  if (consent === 'refused')
    return withMessage(withOrientation(state, { hasGivenUp: true }), {
      role: 'user',
      content: `用户不允许在 ${root} 里工作。请只在工作区内完成任务；做不到时如实说明。`,
    })
  const { workspacePath } = run.task
  const { currentCwd = workspacePath } = state.memory
  const found = withOrientation(state, { projectRoot: root })
  if (root === currentCwd) return found // it is where it should be
  run.stream.emitOperation(`🧠 路径自愈${notice}`)
  const content = foundProjectMessage({ root, workspacePath, currentCwd })
  return withMessage({ ...found, memory: { ...state.memory, currentCwd: root } }, { role: 'user', content })
}

/** Whether a call was refused that aimed at a place where one could work; a system file or an invented path is none. */
function wantsToWorkElsewhere(state: LoopState): boolean {
  const results = newMessages(state).filter(({ role }) => role === 'tool')
  const refused = results.flatMap((message) => [...textOf(message).matchAll(refusedPath)])
  return refused.some(([, file = '', folder = '']) => {
    const path = expandHomePath(file || folder)
    return [path, dirname(path)].some((place) => isFolder(place) && mayBeWorkedIn(place))
  })
}

function withOrientation(state: LoopState, changes: Partial<Orientation>): LoopState {
  return { ...state, orientation: { ...state.orientation, ...changes } }
}
