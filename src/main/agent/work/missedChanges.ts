import { basename } from 'node:path'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { entryAt } from '../../base/files/fileEntry'

/** The calls whose changes never came about, nor anything in their place. No model may call them done. */
export function missedChanges(records: ToolExecutionRecord[]): ToolExecutionRecord[] {
  return records.filter((record, at) => record.missed && !isMadeUpFor(record, records.slice(at + 1)))
}

function isMadeUpFor(
  { name, missed, timestamp }: ToolExecutionRecord,
  later: ToolExecutionRecord[],
): boolean {
  const documents = later.flatMap(({ document = [] }) => document)
  const changed = later.flatMap(({ changedFiles = [] }) => changedFiles).concat(documents)
  if (missed?.files) {
    // It may have been written elsewhere, or by a command.
    const names = new Set(changed.map((path) => basename(path)))
    return missed.files.every((path) => names.has(basename(path)) || hasChangedSince(path, timestamp))
  }
  const isRepeated = later.some((record) => record.success && record.name === name)
  return isRepeated || (missed?.isDocument ? documents : changed).length > 0
}

function hasChangedSince(path: string, time: number): boolean {
  return (entryAt(path)?.mtimeMs ?? 0) > time
}
