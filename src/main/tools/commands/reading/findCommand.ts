import type { ShellWord } from './words/ShellWord'

/** The commands that `find` and `fd` run on what they come upon; none for another program. */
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

/** What `find` comes upon, as patterns. */
export function foundBy(args: readonly ShellWord[]): ShellWord[] {
  const behindOptions = args.slice(args.findIndex(({ text }) => !/^-[HLPEX]+$/.test(text)))
  const end = behindOptions.findIndex(({ text }) => /^(?:[-(!]|$)/.test(text))
  const roots = behindOptions.slice(0, end < 0 ? undefined : end)
  const names = args.flatMap((_word, at) =>
    /^-i?name$/.test(args[at - 1]?.text ?? '') ? [args[at]!.text] : [],
  )
  // With these, things of other names are found too.
  const isWider = args.some(({ text }) => /^(?:!|-not|-o|-or|,)$/.test(text))
  const found = names.length > 0 && !isWider ? `**/${names.at(-1)}` : '*'
  const start = roots.length > 0 ? roots : [{ raw: '.', text: '.', isPattern: false, isUnknown: false }]
  return start.map((root) => ({ ...root, text: `${root.text.replace(/\/$/, '')}/${found}`, isPattern: true }))
}

function withFound(word: ShellWord, args: readonly ShellWord[]): ShellWord[] {
  if (!word.text.includes('{}')) return [word]
  return foundBy(args).map((found) => ({
    ...found,
    raw: word.raw,
    text: word.text.replaceAll('{}', () => found.text),
  }))
}
