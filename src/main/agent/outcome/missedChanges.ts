import { existsSync, readFileSync } from 'node:fs'
import { basename, relative, resolve } from 'node:path'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { entryAt } from '../../base/files/fileEntry'
import { filesOf } from './evidence'

export interface MissedChange {
  /** One sentence for the user. */
  fact: string
  /** Why the call failed. */
  cause: string
}

/** Returns the failed changes that no later call has completed. */
export function missedChanges(
  records: readonly ToolExecutionRecord[],
  workspacePath: string,
): MissedChange[] {
  const missed = records.filter(
    (record, at) => record.missed && !isCompletedLater(record, records.slice(at + 1), workspacePath),
  )
  const changes = missed.map((record) => ({
    fact: describe(record, records, workspacePath),
    cause: record.result.replace(/\s+/g, ' ').slice(0, 300),
  }))
  return changes.filter(({ fact }, at) => changes.findLastIndex((change) => change.fact === fact) === at)
}

function describe(
  { name, args, missed }: ToolExecutionRecord,
  records: readonly ToolExecutionRecord[],
  workspacePath: string,
): string {
  const path = targetPathOf(args) ?? missed?.files?.[0]
  if (missed?.isDocument) {
    const title = [path && basename(path), args.filename, args.title].find(Boolean)
    return typeof title === 'string' ? `文档「${title}」没有生成` : '文档没有生成'
  }
  if (!path) return `${name} 没有成功`
  const target = resolve(workspacePath, path)
  const inside = relative(workspacePath, target)
  const isPartlyChanged = records.flatMap(filesOf).includes(target)
  return `${inside.startsWith('..') ? path : inside} ${isPartlyChanged ? '有的地方' : ''}没有改成`
}

function isCompletedLater(
  record: ToolExecutionRecord,
  later: ToolExecutionRecord[],
  workspacePath: string,
): boolean {
  const { name, args, missed, timestamp } = record
  const changed = later.flatMap(filesOf)
  if (missed?.isDocument) return changed.some((path) => isDocument.test(path)) // written by a tool or a script
  const names = new Set(changed.map((path) => basename(path).toLowerCase()))
  const isWritten = (path: string) =>
    names.has(basename(path).toLowerCase()) || (entryAt(path)?.mtimeMs ?? 0) > timestamp
  if (missed?.files) return missed.files.every(isWritten)
  const path = targetPathOf(args)
  const target = path && resolve(workspacePath, path)
  if (!target || !existsSync(target)) {
    const isDeletion = target !== undefined && wantedText(args) === undefined
    // The path may have been wrong, and the model then changed the right file.
    return isDeletion || changed.length > 0 || later.some((call) => call.success && call.name === name)
  }
  return isWritten(target) || isAlreadyApplied(args, target)
}

const isDocument = /\.(?:docx|xlsx|pptx|pdf)$/i

/** Whether the file already contains the result of the edit. */
function isAlreadyApplied(args: Record<string, unknown>, path: string): boolean {
  const text = textAt(path)
  const wanted = wantedText(args)
  if (text === undefined || wanted === undefined) return false
  const old = typeof args.oldString === 'string' ? args.oldString : ''
  const isOldGone = old === '' || wanted.includes(old) || !text.includes(old)
  return text.includes(wanted) && isOldGone
}

/** Returns the text that a call should have written; undefined for a deletion. */
function wantedText({ newString, content }: Record<string, unknown>): string | undefined {
  return [newString, content].find((text) => typeof text === 'string')
}

function textAt(path: string): string | undefined {
  try {
    return readFileSync(path, 'utf8')
  } catch {
    return undefined // a folder or a deleted file
  }
}

/** Returns the path argument of a call. */
function targetPathOf({ path, filePath, file, target }: Record<string, unknown>): string | undefined {
  return [path, filePath, file, target].find(
    (text): text is string => typeof text === 'string' && text !== '',
  )
}
