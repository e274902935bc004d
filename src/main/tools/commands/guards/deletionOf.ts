import { foundBy } from '../reading/findCommand'
import type { ShellCommand } from '../reading/ShellCommand'
import type { ShellWord } from '../reading/ShellWord'

const windowsDeleters = ['del', 'erase', 'rd', 'rmdir', 'remove-item', 'ri']
const deleters = new Set([
  'rm',
  'unlink',
  'shred',
  'srm',
  'truncate',
  'rimraf',
  'del-cli',
  ...windowsDeleters,
])

/** Sure not to run the words behind them, as many other programs do: `strace rm -rf src`. */
const speakers = /^(?:echo|printf|[ef]?grep|rg|git|npm|pnpm|yarn|bun)$/

interface Deletion {
  targets: ShellWord[]
  isRecursive: boolean
}

/** What a command would delete; nothing when it deletes nothing. */
export function deletionOf({ name, args }: Pick<ShellCommand, 'name' | 'args'>): Deletion | undefined {
  if (name === 'find' && args.some(({ text }) => text === '-delete'))
    return { targets: foundBy(args), isRecursive: true }
  if (!deleters.has(name) && !speakers.test(name)) {
    const at = args.findIndex(({ text }) => /^(?:.*\/)?rm$/.test(text))
    const isRun =
      /^-[a-z]*r|^--recursive$/i.test(args[at + 1]?.text ?? '') ||
      /^-x$|^--exec/i.test(args[at - 1]?.text ?? '')
    if (at >= 0 && isRun) return deletionOf({ name: 'rm', args: args.slice(at + 1) })
  }
  const end = args.findIndex(({ text }) => text === '--')
  const option = windowsDeleters.includes(name) ? /^(?:-|\/[a-z]$)/i : /^-/
  const isOption = ({ text }: ShellWord, at: number) => (end < 0 || at <= end) && option.test(text)
  const options = args.filter(isOption).map(({ text }) => text)
  const isRecursive =
    name === 'rimraf' || name === 'del-cli' || options.some((text) => /^-[a-z]*[r$]|^--r|^\/s$/i.test(text))
  // A program named by a variable may be anything; with these options it is most likely one of them.
  const isHidden = /[$*?[]/.test(name) && options.some((text) => /^-[dfiv]*r[dfirv]*$/i.test(text))
  if (!deleters.has(name) && !isHidden) return undefined
  return { targets: args.filter((word, at) => !isOption(word, at)), isRecursive }
}
