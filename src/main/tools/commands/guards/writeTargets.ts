import { isAbsolute, resolve } from 'node:path'
import type { ShellCommand } from '../reading/ShellCommand'
import type { ShellWord } from '../reading/ShellWord'

/** Where a word leads; nothing when only the running shell can tell. */
export function resolveCommandTarget(word: ShellWord, { folders }: ShellCommand): string | undefined {
  const from = folders[0]
  if (word.isUnknown || word.text === '') return undefined
  if (isAbsolute(word.text)) return resolve(word.text)
  return from === undefined ? undefined : resolve(from, word.text)
}

/** The files that a command's output is written to. */
export function redirectTargets(call: ShellCommand): string[] {
  return call.redirects
    .filter(({ operator, target }) => operator.includes('>') && !/^(?:\d+|-)$/.test(target.text))
    .flatMap(({ target }) => resolveCommandTarget(target, call) ?? [])
}

/** Where `cp`, `mv` and `ln` write. */
export function copyDestination(call: ShellCommand): string | undefined {
  if (!/^(?:cp|mv|ln)$/.test(call.name)) return undefined
  const named = call.args.findIndex(({ text }) => text === '-t' || text === '--target-directory')
  const last = named < 0 ? operands(call).at(-1) : call.args[named + 1]
  return last && resolveCommandTarget(last, call)
}

export function operands({ args }: ShellCommand): ShellWord[] {
  return args.filter(({ text }) => !text.startsWith('-'))
}
