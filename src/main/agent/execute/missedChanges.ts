import { statSync } from 'node:fs'
import { basename } from 'node:path'
import type { ToolExecutionRecord } from '../../../shared/agent/work'

/** The changes that were called for and never came about, nor anything in their place. No model may call them done. */
export function missedChanges(records: ToolExecutionRecord[]): ToolExecutionRecord[] {
  return records.filter((record, at) => record.missed && !isMadeUpFor(record, records.slice(at + 1)))
}

function isMadeUpFor(
  { name, missed = [], timestamp }: ToolExecutionRecord,
  later: ToolExecutionRecord[],
): boolean {
  const successes = later.filter(({ success }) => success)
  const changed = successes.flatMap(({ changedFiles = [], document = [] }) => changedFiles.concat(document))
  if (missed.length === 0) return changed.length > 0 || successes.some((record) => record.name === name)
  // It may have been written elsewhere, or by a command.
  const names = new Set(changed.map((path) => basename(path)))
  return missed.every((path) => names.has(basename(path)) || hasChangedSince(path, timestamp))
}

function hasChangedSince(path: string, time: number): boolean {
  return (statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0) > time
}
