import { createHash } from 'node:crypto'
import { readFile } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { ToolExecutionRecord } from '../../../shared/agent/work'
import { parseRecord } from '../../../shared/record'
import type { ToolCall } from '../../models/request/types'
import { FILE_WRITE_TOOLS } from '../../tools/registry/toolNames'

/** No digest equals it: what has been made can't be as it was. */
const NEW_FILE = '__new__'

/** The file that a call names. */
export function targetPathOf({ path, filePath, file, target }: Record<string, unknown>): string | undefined {
  return [path, filePath, file, target].find(
    (text): text is string => typeof text === 'string' && text !== '',
  )
}

/** Nothing for a file that can't be read. */
async function fileContentHash(path: string): Promise<string | undefined> {
  const text = await readFile(path, 'utf8').catch(() => undefined)
  return text === undefined ? undefined : createHash('md5').update(text).digest('hex')
}

/** The files that a batch is about to write, as they are before it. */
export async function hashTargets(calls: ToolCall[], workspace: string): Promise<Map<string, string>> {
  const writes = calls.filter(({ function: { name } }) => FILE_WRITE_TOOLS.has(name))
  const targets = writes.flatMap(
    ({ function: { arguments: args } }) => targetPathOf(parseRecord(args) ?? {}) ?? [],
  )
  const paths = [...new Set(targets.map((target) => resolve(workspace, target)))]
  const hashes = await Promise.all(paths.map(fileContentHash))
  return new Map(paths.flatMap((path, at) => (hashes[at] ? [[path, hashes[at]]] : [])))
}

/** The record of a write with what its file was before. */
export function withPreEditHash(
  record: ToolExecutionRecord,
  hashes: Map<string, string>,
  workspace: string,
): ToolExecutionRecord {
  const target = targetPathOf(record.args)
  if (!record.success || !FILE_WRITE_TOOLS.has(record.name) || !target) return record
  return { ...record, preEditHash: hashes.get(resolve(workspace, target)) ?? NEW_FILE }
}

/** Files whose last write was told as a success, and which are byte for byte as they were before it. */
export async function findPhantomEdits(
  records: ToolExecutionRecord[],
  workspace: string,
): Promise<{ name: string; path: string }[]> {
  const lastWrites = new Map<string, { name: string; path: string; hash: string }>()
  for (const { name, args, preEditHash: hash, success, changedFiles } of records) {
    const path = targetPathOf(args)
    if (!success || !hash || !path) continue
    const file = resolve(workspace, path)
    // A relative path may have named another file, seen from the folder of the last command.
    if (!changedFiles || changedFiles.includes(file)) lastWrites.set(file, { name, path, hash })
  }
  const found = await Promise.all(
    [...lastWrites].map(async ([file, { name, path, hash }]) =>
      (await fileContentHash(file)) === hash ? { name, path } : undefined,
    ),
  )
  return found.filter((edit) => edit !== undefined)
}
