import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, parseRecord } from '../../../shared/record'

/** Returns the text of a file, or an empty text if it can't be read. */
export function readTextOf(file: string, encoding: BufferEncoding = 'utf8'): string {
  try {
    return readFileSync(file, encoding)
  } catch {
    return ''
  }
}

/** Returns the content of a project's package.json, or an empty object if it can't be read. */
export function readManifest(folder: string): Record<string, unknown> {
  return parseRecord(readTextOf(join(folder, 'package.json'))) ?? {}
}

/** Returns the names and commands of the package scripts. */
export function scriptsOf(manifest: Record<string, unknown>): [string, string][] {
  const { scripts } = manifest
  const entries = isRecord(scripts) ? Object.entries(scripts) : []
  return entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string')
}
