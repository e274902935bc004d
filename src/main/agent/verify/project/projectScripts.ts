import { packageManagerOf, packagesRootOf } from '../../../tools/commands/packageManager'
import { readManifest, scriptsOf } from '../../../tools/commands/projectFiles'
import type { CheckOptions, CheckRun, RunCheck } from '../checks/checkRunner'

export interface ProjectScript {
  name: string
  /** The command line of the script. */
  text: string
  folder: string
}

/** Returns the script that builds a project. */
export function buildScriptOf(folder: string): ProjectScript | undefined {
  return firstScript(folder, ['build', 'build:prod', 'compile'])
}

/** Returns the script that tests a project; undefined if it is only npm's placeholder. */
export function testScriptOf(folder: string): ProjectScript | undefined {
  const script = firstScript(folder, ['test'])
  return script && /\bno tests? specified\b/i.test(script.text) ? undefined : script
}

export function lintScriptOf(folder: string): ProjectScript | undefined {
  return firstScript(folder, ['lint'])
}

/**
 * Returns the first of the named scripts in the project. Otherwise uses the monorepo root, unless its script only runs
 * those of the packages.
 */
function firstScript(folder: string, names: string[]): ProjectScript | undefined {
  const root = packagesRootOf(folder)
  const own = scriptIn(folder, names)
  if (own || root === folder) return own
  const script = scriptIn(root, names)
  return script && !runsPackageScripts.test(script.text) ? script : undefined
}

function scriptIn(folder: string, names: string[]): ProjectScript | undefined {
  const scripts = new Map(scriptsOf(readManifest(folder)))
  const name = names.find((name) => scripts.get(name)?.trim())
  return name === undefined ? undefined : { name, text: scripts.get(name)!, folder }
}

/** Matches scripts that run the scripts of each package. */
const runsPackageScripts =
  /(?:^|\s)(?:--?ws|--workspaces?|-r|--recursive|--filter|-F|workspaces?)(?:[\s=]|$)|\b(?:turbo|lerna|nx|rush)\b/

/** Runs a script with the project's package manager, or with npm if that one isn't installed. */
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

/** Builds the command line for a script. npm needs `--` before the arguments; other package managers pass them on. */
function scriptLine(manager: string, name: string, args: string[]): string {
  const call = manager === 'npm' && name === 'test' ? 'npm test' : `${manager} run ${name}`
  return [call, ...(manager === 'npm' && args.length > 0 ? ['--'] : []), ...args].join(' ')
}

function isMissing(program: string, { exitCode, output }: CheckRun): boolean {
  return (
    exitCode !== 0 &&
    new RegExp(`\\b${program}\\b.{0,20}(?:not found|is not recognized|不是内部或外部命令)`).test(output)
  )
}
