import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord, parseRecord } from '../../../shared/record'

/** Empty when there is no such file, or none that can be read. */
export function readTextOf(file: string): string {
  try {
    return readFileSync(file, 'utf8')
  } catch {
    return ''
  }
}

/** A project's package.json; empty when there is none that can be read. */
export function readManifest(folder: string): Record<string, unknown> {
  return parseRecord(readTextOf(join(folder, 'package.json'))) ?? {}
}

/** Its scripts, in their order. */
export function scriptsOf(manifest: Record<string, unknown>): [string, string][] {
  const { scripts } = manifest
  const entries = isRecord(scripts) ? Object.entries(scripts) : []
  return entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string')
}
