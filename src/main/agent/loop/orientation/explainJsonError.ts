import { resolve } from 'node:path'
import { expandHomePath } from '../../../base/files/paths'
import { readText } from '../../../workspace/files/readText'
import { isPathAllowed } from '../../../workspace/folders/pathRules'
import type { JsonParseErrorInfo } from '../../../tools/files/extractJsonParseError'
import { buildRepeatPrefix, repeatNote, trackEventHint } from '../../prompts/corrections/eventHints'
import { jsonErrorMessage } from '../../prompts/corrections/jsonErrorMessage'
import type { LoopRun } from '../LoopRun'
import { type LoopState, withMessage } from '../LoopState'
import { findLatestJsonParseError } from './npmErrors'
import { newMessages } from './Orientation'

/** Shows the model where a JSON file is broken of which a message speaks, once for each place. */
export async function explainJsonError(state: LoopState, run: LoopRun): Promise<LoopState> {
  const info = findLatestJsonParseError(newMessages(state))?.info
  if (!info) return state
  const { orientation } = state
  const key = `${info.file}:${info.position ?? ''}`
  if (orientation.jsonHintKeys.includes(key)) return state
  const broken = await findBrokenFile(info, state, run)
  if (!broken) return state
  const { counter, hintCounters } = trackEventHint(state.hintCounters, 'json-parse-error', state.round)
  run.stream.emitOperation(
    `🔎 检测到 ${info.file} JSON 解析错误（position ${info.position ?? '?'}），已注入定位引导${repeatNote(counter)}`,
  )
  const content = buildRepeatPrefix('json-parse-error', counter) + jsonErrorMessage(info, broken)
  const jsonHintKeys = [...orientation.jsonHintKeys, key]
  const explained = { ...state, hintCounters, orientation: { ...orientation, jsonHintKeys } }
  return withMessage(explained, { role: 'user', content })
}

/** An error that was mended meanwhile, or stands only in a text that was read, needs no hint. */
async function findBrokenFile(
  { file }: JsonParseErrorInfo,
  { orientation, memory }: LoopState,
  { task: { workspacePath, allowedPaths } }: LoopRun,
): Promise<{ root: string; target: string } | undefined> {
  const name = expandHomePath(file.replace(/^["'`([]+/, ''))
  for (const root of new Set([orientation.projectRoot ?? workspacePath, memory.currentCwd])) {
    if (!root) continue
    const target = resolve(root, name)
    const folders = orientation.projectRoot ? [...allowedPaths, orientation.projectRoot] : allowedPaths
    if (isPathAllowed(target, workspacePath, folders) && (await isBroken(target))) return { root, target }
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
