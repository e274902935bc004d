import type { ShellWord } from './shellTokens'

/** They run the text after `-c`, a file, or their input. */
export const shells = new Set(['sh', 'bash', 'zsh', 'dash', 'ksh', 'ash', 'fish', 'su', 'source', '.'])

/** The text that a shell or one of its own commands runs as commands. */
export function scriptOf(name: string, args: ShellWord[], input: string | undefined): string | undefined {
  const after = (option: RegExp) => {
    const at = args.findIndex(({ text }) => option.test(text))
    return at < 0 ? [] : args.slice(at + 1).map(({ text }) => text)
  }
  if (shells.has(name)) return after(/^-[a-z]*c$/).find((text) => !text.startsWith('-')) ?? input
  if (name === 'eval') return args.map(({ text }) => text).join(' ')
  if (name === 'trap') return args[0]?.text
  if (name === 'alias') return args.map(({ text }) => text.replace(/^[^=]*=?/, '')).join('\n')
  if (name === 'cmd') return after(/^\/[ck]$/i).join(' ') || undefined
  if (name === 'powershell' || name === 'pwsh') return after(/^-c/i).join(' ') || undefined
  return undefined
}

/** What `echo` and the like print, as far as the command line tells. */
export function outputOf(words: readonly ShellWord[], input: string | undefined): string | undefined {
  const [program, ...args] = words
  if (program?.text === 'cat') return args.length === 0 ? input : undefined
  const isPrinted = program?.text === 'echo' || program?.text === 'printf'
  return isPrinted ? args.map(({ text }) => text).join(' ') : undefined
}

/** The command that `find` runs on what it comes upon, which is written as a pattern. */
export function calledByFind(args: readonly ShellWord[]): ShellWord[] {
  const start = args.findIndex(({ text }) => /^-(?:exec|execdir|ok|okdir)$/.test(text))
  if (start < 0) return []
  const called = args.slice(start + 1).map((word) => (word.text === '{}' ? foundBy(args) : word))
  const end = called.findIndex(({ text }) => text === ';' || text === '+')
  return called.slice(0, end < 0 ? undefined : end)
}

export function foundBy(args: readonly ShellWord[]): ShellWord {
  const root = args[0]?.text.startsWith('-') ? '.' : (args[0]?.text ?? '.')
  const name = args[args.findIndex(({ text }) => /^-i?name$/.test(text)) + 1]
  // With these, things of other names are found too.
  const isWider = args.some(({ text }) => /^(?:!|-not|-o|-or|,)$/.test(text))
  const text = name && name !== args[0] && !isWider ? `${root}/**/${name.text}` : `${root}/*`
  return { raw: text, text, isPattern: true, isUnknown: false }
}
