import { join } from 'node:path'
import { entriesIn } from '../../../../base/files/fileEntry'
import { globMatcher } from '../../../../base/text/glob'
import { plainWord, type ShellWord } from './ShellWord'

const maxEntries = 3000

/**
 * Adds the file names that a program would take for options: in a folder with a file named "-rf", `rm *` is `rm -rf`
 * with the other files.
 */
export function withNamesLikeOptions(args: readonly ShellWord[], folders: readonly string[]): ShellWord[] {
  return args.flatMap((word) => {
    if (!word.isPattern || !/^[*?[]/.test(word.text) || word.text.includes('/')) return [word]
    const fits = globMatcher(word.text)
    const names = folders.flatMap((folder) => entriesIn(folder).map(({ name }) => name))
    return [
      ...names.filter((name) => name.startsWith('-') && fits(name)).map((name) => plainWord(name)),
      word,
    ]
  })
}

/**
 * Whether names of files or branches contain shell syntax. A shell executes it if the name becomes a part of its code,
 * as in `find -exec sh -c "wc {}"`.
 */
export function hasNamesWithCode(folders: readonly string[]): boolean {
  const open = folders.flatMap((folder) => [join(folder, '.git/refs'), folder])
  for (let seen = 0; open.length > 0 && seen < maxEntries;) {
    const folder = open.pop()!
    for (const entry of entriesIn(folder)) {
      seen++
      if (/[`;|\n]|\$[({]/.test(entry.name)) return true
      if (entry.isDirectory() && !/^(?:\.git|node_modules)$/.test(entry.name))
        open.push(join(folder, entry.name))
    }
  }
  return false
}
