import { writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { runProgram } from '../../../base/processes/childProcess'
import { homeFolder } from '../../../base/program/appFolders'
import { readTextOf } from '../projectFiles'
import { outsideFolder } from './outsideServer'

interface NpmSettings {
  /** Environment variables for the command. */
  settings: Record<string, string>
  readable: string[]
}

/**
 * Returns which npm settings a command uses: a copy of the user's own without the keys for the public registry, with which
 * a package could publish others in the user's name. Yarn 1 reads only the original, and fails without it.
 */
export async function npmSettingsFor(command: string, open: readonly string[]): Promise<NpmSettings> {
  const own = join(homeFolder(), '.npmrc')
  const original = { settings: {}, readable: [own] }
  const text = readTextOf(own)
  if (!isKey.test(text) || open.includes(own) || /\byarn\b/.test(command)) return original
  const registry = await (publicRegistry ??= askForPublicRegistry())
  const lines = text.split('\n')
  const others = lines.filter(
    (line) => !isKey.test(line) || (line.includes('//') && !line.includes(registry)),
  )
  if (others.length === lines.length) return original
  const copy = join(outsideFolder(), 'npmrc')
  writeFileSync(copy, others.join('\n'), { mode: 0o600 })
  return { settings: { npm_config_userconfig: copy }, readable: [] }
}

const isKey = /_(?:auth|authToken|password)\s*=/

let publicRegistry: Promise<string> | undefined

/** Returns the host and path that npm uses without any settings. */
async function askForPublicRegistry(): Promise<string> {
  const args = ['config', 'get', 'registry', '--userconfig=/dev/null', '--globalconfig=/dev/null']
  const options = { cwd: '/', env: { npm_config_registry: undefined, NPM_CONFIG_REGISTRY: undefined } }
  const found = await runProgram('npm', args, { ...options, timeoutMs: 10_000 }).catch(() => undefined)
  return found?.stdout.trim().replace(/^https?:|\/$/g, '') || '//'
}
