import type { ShellWord } from '../reading/words/ShellWord'
import { noFiles } from './FileRule'
import type { Program, ReadProjectFile } from './Program'

export const make: Program = {
  names: 'make gmake',
  runs: { folderOption: '-C --directory', commandOption: '--eval', scripts: recipesOf },
  changes: { files: noFiles },
}

/** Returns the recipes of the called targets and their dependencies. Functions of make aren't supported. */
function recipesOf(args: readonly ShellWord[], read: ReadProjectFile): string[] {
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
