import { packageManagerOf, packagesRootOf } from '../../../tools/commands/packageManager'
import { readManifest, scriptsOf } from '../../../tools/commands/projectFiles'
import type { CheckOptions, CheckRun, RunCheck } from '../checks/checkRunner'

export interface ProjectScript {
  name: string
  /** What it runs. */
  text: string
  folder: string
}

/** The script that builds a project. */
export function buildScriptOf(folder: string): ProjectScript | undefined {
  return firstScript(folder, ['build', 'build:prod', 'compile'])
}

/** The script that tests it; nothing where npm's placeholder still stands. */
export function testScriptOf(folder: string): ProjectScript | undefined {
  const script = firstScript(folder, ['test'])
  return script && /\bno tests? specified\b/i.test(script.text) ? undefined : script
}

export function lintScriptOf(folder: string): ProjectScript | undefined {
  return firstScript(folder, ['lint'])
}

/** That of the project, or of the workspace of packages around it when that one looks after all of them itself. */
function firstScript(folder: string, names: string[]): ProjectScript | undefined {
  const root = packagesRootOf(folder)
  const own = scriptIn(folder, names)
  if (own || root === folder) return own
  const script = scriptIn(root, names)
  return script && !asksPackages.test(script.text) ? script : undefined
}

function scriptIn(folder: string, names: string[]): ProjectScript | undefined {
  const scripts = new Map(scriptsOf(readManifest(folder)))
  const name = names.find((name) => scripts.get(name)?.trim())
  return name === undefined ? undefined : { name, text: scripts.get(name)!, folder }
}

/** Runs the scripts of the packages: one without any has no part in it. */
const asksPackages =
  /(?:^|\s)(?:--?ws|--workspaces?|-r|--recursive|--filter|-F|workspaces?)(?:[\s=]|$)|\b(?:turbo|lerna|nx|rush)\b/

/** Runs a script with the project's package manager, or with npm where that is not installed. */
export async function runScript(
  { name, folder }: ProjectScript,
  options: Omit<CheckOptions, 'folder'> & { run: RunCheck; args?: string[] },
): Promise<CheckRun> {
  const { run, args = [], ...others } = options
  const rest = { ...others, folder }
  const manager = packageManagerOf(folder)
  const line = (manager: string) => scriptLine(manager, name, args)
  const result = await run(line(manager), rest)
  return manager !== 'npm' && isMissing(manager, result) ? run(line('npm'), rest) : result
}

/** Only npm takes options for itself unless two dashes stand before them; the others pass on what follows "run". */
function scriptLine(manager: string, name: string, args: string[]): string {
  const call = manager === 'npm' && name === 'test' ? 'npm test' : `${manager} run ${name}`
  return [call, ...(manager === 'npm' && args.length > 0 ? ['--'] : []), ...args].join(' ')
}

function isMissing(program: string, { exitCode, output }: CheckRun): boolean {
  return exitCode !== 0 && new RegExp(`\\b${program}\\b.{0,20}(?:not found|is not recognized)`).test(output)
}
