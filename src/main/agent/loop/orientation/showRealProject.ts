import { join, resolve } from 'node:path'
import type { LLMMessage } from '../../../models/request/types'
import { realProjectMessage } from '../../prompts/corrections/realProjectMessage'
import { resolveVerifyDir } from '../../verify/project/resolveVerifyDir'
import type { LoopRun } from '../LoopRun'
import type { LoopState } from '../LoopState'
import { exploreProjectContext } from '../../project/exploreProjectContext'

/** The model was told of the workspace. Where it works on a project elsewhere, it is shown that one, once. */
export async function showRealProject(
  state: LoopState,
  { task, stream }: LoopRun,
): Promise<{ state: LoopState; message?: LLMMessage }> {
  const isTooEarly = state.records.length === 0 || state.continuations > 0
  if (state.isProjectShown || isTooEarly) return { state }
  const folder = resolve(resolveVerifyDir(state.records, task.workspacePath))
  const changed = state.records.flatMap(({ changedFiles = [] }) => changedFiles)
  const isOwn = changed.includes(join(folder, 'package.json')) // whoever has made a project knows it
  if (isOwn || folder === resolve(task.workspacePath)) return { state }
  stream.emitOperation(`🧭 已注入真实项目结构快照: ${folder}`)
  const content = realProjectMessage(folder, await exploreProjectContext(folder))
  return { state: { ...state, isProjectShown: true }, message: { role: 'system', content } }
}
