import { isRecord, parseRecord } from '../../../../../shared/record'
import type { ReadProjectFile } from '../../programs/Program'
import { programOf } from '../../programs/programs'
import type { ShellWord } from '../words/ShellWord'

/** Returns the package scripts, make targets or git hooks that a call runs, as shell commands. */
export function projectScripts(name: string, args: readonly ShellWord[], read: ReadProjectFile): string[] {
  const words = args.map(({ text }) => text).filter((text) => !text.startsWith('-'))
  if (/^(?:npm|pnpm|yarn|bun)$/.test(name)) return packageScripts(scriptCalled(name, words), read)
  if (name === 'node' && args[0]?.text === '--run') return packageScripts(words[0], read)
  const { scripts, hooks } = programOf(name)?.runs ?? {}
  return (scripts ?? hooks)?.(args, read) ?? []
}

const installs = new Set('install i ci add'.split(' '))
const shortNames = new Set('test start stop restart'.split(' '))

function scriptCalled(
  name: string,
  [first = name === 'yarn' ? 'install' : '', second]: string[],
): string | undefined {
  if (/^(?:run|run-script|rum|urn)$/.test(first)) return second
  if (first === 't' || first === 'tst') return 'test'
  if (installs.has(first)) return 'install'
  // The other package managers run any script without `run`.
  return shortNames.has(first) || name !== 'npm' ? first : undefined
}

function packageScripts(called: string | undefined, read: ReadProjectFile): string[] {
  const scripts = called ? parseRecord(read('package.json') ?? '')?.scripts : undefined
  if (!isRecord(scripts)) return []
  return [`pre${called}`, called!, `post${called}`, ...(called === 'install' ? ['prepare'] : [])]
    .map((name) => scripts[name])
    .filter((script) => typeof script === 'string')
}
