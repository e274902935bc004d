import { isRecord, parseRecord } from '../../../../../shared/record'
import { shellQuoted } from '../../../../base/text/shellQuoted'
import type { ReadProjectFile } from '../../programs/Program'
import { programOf } from '../../programs/programs'
import type { ShellWord } from '../words/ShellWord'

/** Returns the package scripts, make targets or git hooks that a call runs, as shell commands. */
export function projectScripts(name: string, args: readonly ShellWord[], read: ReadProjectFile): string[] {
  const words = args.map(({ text }) => text).filter((text) => !text.startsWith('-'))
  if (/^(?:npm|pnpm|yarn|bun)$/.test(name)) return packageScripts(scriptCalled(name, words), read)
  if (name === 'node' && args[0]?.text === '--run') return packageScripts(words[0], read)
  if (name === 'git') return gitHooks(words, read)
  return programOf(name)?.runs?.scripts?.(args, read) ?? []
}

/** The hooks that git runs for its commands. */
const hooks: Record<string, string> = {
  commit: 'pre-commit prepare-commit-msg commit-msg post-commit',
  'checkout switch': 'post-checkout',
  'merge pull': 'pre-merge-commit post-merge',
  rebase: 'pre-rebase post-rewrite',
  push: 'pre-push',
}

function gitHooks([command = '']: string[], read: ReadProjectFile): string[] {
  const names = Object.entries(hooks).find(([commands]) => commands.split(' ').includes(command))?.[1]
  if (!names) return []
  const folder = /^\s*hookspath\s*=\s*(.+)$/im.exec(read('.git/config') ?? '')?.[1]?.trim() ?? '.git/hooks'
  return names.split(' ').flatMap((name) => {
    // The files in ".husky/_" only run those beside it.
    const file = `${folder.replace(/\/_$/, '')}/${name}`
    return read(file) === undefined ? [] : [shellQuoted(file)]
  })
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
