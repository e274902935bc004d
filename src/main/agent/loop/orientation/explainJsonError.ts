import { resolve } from 'node:path'
import { expandHomePath } from '../../../base/files/paths'
import { readText } from '../../../workspace/files/readText'
import { isPathAllowed } from '../../../workspace/folders/pathRules'
import { extractJsonParseError, type JsonParseErrorInfo } from '../../../tools/files/extractJsonParseError'
import { textOf } from '../../../models/request/messageContent'
import type { LLMMessage } from '../../../models/request/types'
import { jsonErrorMessage } from '../../prompts/corrections/jsonErrorMessage'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'

const parseError =
  /npm error|JSONParseError|Bad control character|Invalid package\.json|EJSONPARSE|JSON\.parse/i

/** If an error message mentions an invalid JSON file, shows the model the faulty place, once for each place. */
export async function explainJsonError(state: LoopState, run: LoopRun): Promise<LoopState> {
  const info = latestErrorIn(newMessages(state))
  if (!info) return state
  const key = `${info.file}:${info.position ?? ''}`
  if (state.explainedErrors.includes(key)) return state
  const path = await findBrokenFile(info, state, run)
  if (!path) return state
  run.stream.emitOperation(
    `🔎 检测到 ${info.file} JSON 解析错误（position ${info.position ?? '?'}），已注入定位引导`,
  )
  const explained = { ...state, explainedErrors: [...state.explainedErrors, key] }
  return withMessage(explained, { role: 'user', content: jsonErrorMessage(info, path) })
}

/** Returns the messages since the last request: the answer and its tool results, or the user's message. */
function newMessages({ earlier, messages }: LoopState): LLMMessage[] {
  const all = [...earlier, ...messages]
  return all.slice(
    Math.max(
      0,
      all.findLastIndex(({ role }) => role === 'assistant'),
    ),
  )
}

/** Returns the latest error that locates a JSON syntax error. */
function latestErrorIn(messages: LLMMessage[]): JsonParseErrorInfo | undefined {
  for (const message of messages.toReversed()) {
    const text = textOf(message)
    const info = parseError.test(text) ? extractJsonParseError(text) : undefined
    if (info) return info
  }
  return undefined
}

/**
 * Returns the path of the invalid file. Undefined if the file is valid, because the error was fixed or only appeared in
 * a text.
 */
async function findBrokenFile(
  { file }: JsonParseErrorInfo,
  { memory }: LoopState,
  { task: { workspacePath, allowedPaths } }: LoopRun,
): Promise<string | undefined> {
  const name = expandHomePath(file.replace(/^["'`([]+/, ''))
  for (const root of new Set([memory.currentCwd, workspacePath])) {
    if (!root) continue
    const target = resolve(root, name)
    if (isPathAllowed(target, workspacePath, allowedPaths) && (await isBroken(target))) return target
  }
  return undefined
}

async function isBroken(path: string): Promise<boolean> {
  const text = await readText(path).catch(() => undefined)
  if (!text) return false
  try {
    JSON.parse(text.content)
    return false
  } catch {
    return true
  }
}
