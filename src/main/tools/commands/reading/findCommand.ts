import { unknownPart, type ShellWord } from './words/ShellWord'

/** Returns the commands that `find` or `fd` run for each result. */
export function calledByFind(name: string, args: readonly ShellWord[]): ShellWord[][] {
  if (/^fd(?:find)?$/.test(name)) {
    const at = args.findIndex(({ text }) => /^-[xX]$|^--exec/.test(text))
    return at < 0 ? [] : [[...args.slice(at + 1), ...foundBy(args.slice(1, at))]]
  }
  if (name !== 'find') return []
  return args.flatMap(({ text }, at) => {
    if (!/^-(?:exec|execdir|ok|okdir)$/.test(text)) return []
    const called = args.slice(at + 1)
    const end = called.findIndex(({ text }) => text === ';' || text === '+')
    return [called.slice(0, end < 0 ? undefined : end).flatMap((word) => withFound(word, args))]
  })
}

/** Returns patterns for the files that `find` returns. */
export function foundBy(args: readonly ShellWord[]): ShellWord[] {
  const behindOptions = args.slice(args.findIndex(({ text }) => !/^-[HLPEX]+$/.test(text)))
  const end = behindOptions.findIndex(({ text }) => /^(?:[-(!]|$)/.test(text))
  const roots = behindOptions.slice(0, end < 0 ? undefined : end)
  const start = roots.length > 0 ? roots : [{ raw: '.', text: '.', isPattern: false, isUnknown: false }]
  // If links are followed, the results can be anywhere.
  if (args.some(({ text }) => /^-(?:[HPEX]*L[HPEX]*|follow)$/.test(text)))
    return start.map((root) => ({ ...root, text: `/${unknownPart}`, isUnknown: true }))
  const found = namesFoundBy(args.map(({ text }) => text))
  return start.flatMap((root) =>
    found.map((name) => ({ ...root, text: `${root.text.replace(/\/$/, '')}/${name}`, isPattern: true })),
  )
}

function namesFoundBy(words: readonly string[]): string[] {
  const isExcluding = words.some((word) => /^(?:!|-not|,)$/.test(word))
  // Each side of an "or" has its own results.
  const sides = words.join('\0').split(/\0-(?:o|or)\0/)
  const names = sides.map((side) => /(?:^|\0)-i?name\0([^\0]+)/.exec(side)?.[1])
  if (!isExcluding && names.every((name) => name !== undefined)) return names.map((name) => `**/${name}`)
  // `**` includes hidden files, `*` doesn't. A call that excludes `.git` doesn't affect the repository.
  const isPassingBy = words.some(
    (word, at) => /\.git\b/.test(word) && /^-(?:i?name|path|wholename)$/.test(words[at - 1] ?? ''),
  )
  return [isPassingBy ? '*' : '**']
}

function withFound(word: ShellWord, args: readonly ShellWord[]): ShellWord[] {
  if (!word.text.includes('{}')) return [word]
  return foundBy(args).map((found) => ({
    ...found,
    raw: word.raw,
    text: word.text.replaceAll('{}', () => found.text),
  }))
}
