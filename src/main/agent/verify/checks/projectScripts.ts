import { existsSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { readManifest, scriptsOf } from '../../../tools/commands/projectFiles'
import type { CheckOptions, CheckRun, RunCheck } from './checkRunner'

export interface ProjectScript {
  name: string
  /** What it runs. */
  text: string
}

/** The script that builds a project. */
export function buildScriptOf(folder: string): ProjectScript | undefined {
  return firstScript(folder, ['build', 'build:prod', 'compile'])
}

/** The script that tests it; nothing where npm's placeholder still stands. */
export function testScriptOf(folder: string): ProjectScript | undefined {
  const script = firstScript(folder, ['test'])
  return script?.text.includes('echo "Error: no test specified"') ? undefined : script
}

function firstScript(folder: string, names: string[]): ProjectScript | undefined {
  const scripts = new Map(scriptsOf(readManifest(folder)))
  const name = names.find((name) => scripts.get(name)?.trim())
  return name === undefined ? undefined : { name, text: scripts.get(name)! }
}

const lockFiles = { pnpm: 'pnpm-lock.yaml', yarn: 'yarn.lock', npm: 'package-lock.json' }

/** The package manager whose lock file lies in a folder; nothing when none does. */
export function lockedBy(folder: string): string | undefined {
  return Object.entries(lockFiles).find(([, file]) => existsSync(join(folder, file)))?.[0]
}

/** The package manager of a project, or that of the workspace of packages around it. */
export function packageManagerOf(folder: string): string {
  for (let at = folder; ; at = dirname(at)) {
    const manager = lockedBy(at)
    if (manager || dirname(at) === at) return manager ?? 'npm'
  }
}

/** Runs a script with the project's package manager, or with npm where that is not installed. */
export async function runScript(
  { name }: ProjectScript,
  options: CheckOptions & { run: RunCheck; args?: string[] },
): Promise<CheckRun> {
  const { run, args = [], ...rest } = options
  const manager = packageManagerOf(rest.folder)
  const line = (manager: string) => scriptLine(manager, name, args)
  const result = await run(line(manager), rest)
  return manager !== 'npm' && isMissing(manager, result) ? run(line('npm'), rest) : result
}

/** Only npm takes options for itself unless two dashes stand before them; the others would pass those on. */
function scriptLine(manager: string, name: string, args: string[]): string {
  const call = name === 'test' ? `${manager} test` : `${manager} run ${name}`
  return [call, ...(manager === 'npm' && args.length > 0 ? ['--'] : []), ...args].join(' ')
}

function isMissing(program: string, { exitCode, output }: CheckRun): boolean {
  return exitCode !== 0 && new RegExp(`\\b${program}\\b.{0,20}(?:not found|is not recognized)`).test(output)
}
