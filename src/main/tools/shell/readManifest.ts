import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import { isRecord } from '../framework/BaseTool'

/** A project's package.json; empty when there is none that can be read. */
export function readManifest(folder: string): Record<string, unknown> {
  try {
    const manifest: unknown = JSON.parse(readFileSync(join(folder, 'package.json'), 'utf8'))
    return isRecord(manifest) ? manifest : {}
  } catch {
    return {}
  }
}

/** Its scripts, in their order. */
export function scriptsOf(manifest: Record<string, unknown>): [string, string][] {
  const { scripts } = manifest
  const entries = isRecord(scripts) ? Object.entries(scripts) : []
  return entries.filter((entry): entry is [string, string] => typeof entry[1] === 'string')
}
