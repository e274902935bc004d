import { isRecord, parseRecord } from '../../../../../shared/record'
import { shellQuoted } from '../../../../base/text/shellQuoted'
import type { ShellWord } from '../words/ShellWord'

/** Returns the text of a file in the command's folder, or undefined if it doesn't exist. */
type ReadFile = (name: string) => string | undefined

/** Returns the package scripts, make targets or git hooks that a call runs, as shell commands. */
export function projectScripts(name: string, args: readonly ShellWord[], read: ReadFile): string[] {
  const words = args.map(({ text }) => text).filter((text) => !text.startsWith('-'))
  if (/^(?:npm|pnpm|yarn|bun)$/.test(name)) return packageScripts(scriptCalled(name, words), read)
  if (name === 'node' && args[0]?.text === '--run') return packageScripts(words[0], read)
  if (name === 'git') return gitHooks(words, read)
  return /^g?make$/.test(name) ? makeRecipes(args, read) : []
}

/** The hooks that git runs for its commands. */
const hooks: Record<string, string> = {
  commit: 'pre-commit prepare-commit-msg commit-msg post-commit',
  'checkout switch': 'post-checkout',
  'merge pull': 'pre-merge-commit post-merge',
  rebase: 'pre-rebase post-rewrite',
  push: 'pre-push',
}

function gitHooks([command = '']: string[], read: ReadFile): string[] {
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

function packageScripts(called: string | undefined, read: ReadFile): string[] {
  const scripts = called ? parseRecord(read('package.json') ?? '')?.scripts : undefined
  if (!isRecord(scripts)) return []
  return [`pre${called}`, called!, `post${called}`, ...(called === 'install' ? ['prepare'] : [])]
    .map((name) => scripts[name])
    .filter((script) => typeof script === 'string')
}

/** Returns the recipes of the called make targets and their dependencies. Functions of make aren't supported. */
function makeRecipes(args: readonly ShellWord[], read: ReadFile): string[] {
  const named = args.findIndex(({ text }) => /^(?:-f|--file|--makefile)$/.test(text))
  const text =
    named < 0
      ? (read('GNUmakefile') ?? read('makefile') ?? read('Makefile'))
      : read(args[named + 1]?.text ?? '')
  if (text === undefined || args.some(({ text }) => /^-[a-z]*n|^--(?:dry-run|just-print)$/.test(text)))
    return []
  const makefile = readMakefile(text.replaceAll('\\\n', ' '))
  const goals = args
    .filter(({ text }, at) => !/^-|=/.test(text) && (named < 0 || at !== named + 1))
    .map(({ text }) => text)
  const wanted = new Set(goals.length > 0 ? goals : [...makefile.rules.keys()].slice(0, 1))
  for (const target of wanted) for (const need of makefile.rules.get(target)?.needs ?? []) wanted.add(need)
  const lines = [...wanted].flatMap((target) => makefile.rules.get(target)?.recipe ?? [])
  return lines.length === 0
    ? []
    : [lines.map((line) => makefile.expand(line).replace(/^[@+-]+/, '')).join('\n')]
}

interface Rule {
  needs: string[]
  recipe: string[]
}

function readMakefile(text: string) {
  const variables = new Map([
    ['RM', 'rm -f'],
    ['MAKE', 'make'],
  ])
  const rules = new Map<string, Rule>()
  const expand = (line: string, depth = 0): string =>
    line.replace(/\$(?:\$|\((\w+)\)|\{(\w+)\})/g, (whole, a?: string, b?: string) => {
      const name = a ?? b
      if (name === undefined) return '$'
      const value = variables.get(name)
      return value === undefined || depth > 9 ? `\${${name}}` : expand(value, depth + 1)
    })
  let current: Rule[] = []
  for (const line of text.split('\n')) {
    const [, name, value] = /^(?:export )?([\w.]+)\s*(?:[:?+]?=|::=)\s*(.*)$/.exec(line) ?? []
    const [, targets, needs] = /^([^\t#=:][^=:]*):{1,2}(?!=)([^=]*)$/.exec(line) ?? []
    if (line.startsWith('\t')) for (const rule of current) rule.recipe.push(line.trim())
    else if (name) variables.set(name, value ?? '')
    else if (targets) {
      const [names = [], own = []] = [targets, needs?.split(';')[0]].map((text) =>
        expand(text ?? '')
          .split(/\s+/)
          .filter(Boolean),
      )
      current = names.map((name) => {
        const rule = rules.get(name) ?? { needs: [], recipe: [] }
        rule.needs.push(...own)
        if (!name.startsWith('.')) rules.set(name, rule)
        return rule
      })
    }
  }
  return { rules, expand }
}
