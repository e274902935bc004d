import type { ShellWord } from '../reading/words/ShellWord'
import { noFiles } from './FileRule'
import type { Program, ReadProjectFile } from './Program'

export const just: Program = {
  names: 'just',
  runs: { folderOption: '-d --working-directory', scripts: recipesOf },
  changes: { files: noFiles },
}

/** Returns the recipes that a call runs, as a shell script. Without a name, that is the first one. */
function recipesOf(args: readonly ShellWord[], read: ReadProjectFile): string[] {
  const text = read('justfile') ?? read('Justfile') ?? read('.justfile') ?? ''
  const recipes = Array.from(
    text.matchAll(/^@?([\w-]+)[^\n:=]*:(?!=)(.*)\n((?:[ \t]+.*\n?|\n)*)/gm),
    ([, name = '', needs = '', lines = '']) => ({ name, needs: needs.split(/[\s()&]+/), lines }),
  )
  const called = args.map(({ text }) => text).filter((text) => !text.startsWith('-'))
  const wanted = new Set(called.length > 0 ? called : recipes.slice(0, 1).map(({ name }) => name))
  // Recipes that are added while the set is iterated are visited, too.
  for (const name of wanted)
    for (const need of recipes.find((recipe) => recipe.name === name)?.needs ?? []) wanted.add(need)
  const variables = Array.from(
    text.matchAll(/^(\w+)\s*:=\s*(.*)$/gm),
    ([, name, value]) => `${name}=${value}`,
  )
  const lines = recipes.filter(({ name }) => wanted.has(name)).map(({ lines }) => lines)
  return [
    [...variables, ...lines]
      .join('\n')
      .replace(/^[ \t]+[@-]*/gm, '')
      .replace(/\{\{\s*(\w+)\s*\}\}/g, '${$1}'),
  ]
}
