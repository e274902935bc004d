import { programOf } from '../programs/programs'
import { optionValues, readOptions } from '../reading/words/readOptions'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { unknownPart } from '../reading/words/ShellWord'
import { fileDatabases, findDangerousStatement } from './databaseStatements'
import { projectEnvironments } from '../reading/wrappers'
import type { Effect, LastingKind } from './Effect'
import { fileEffects, redirectEffects } from './fileEffects'
import { isReadOnlyCall } from './fileRules'
import { lastingKindOf } from './lastingKindOf'
import { processEffects } from './processEffects'
import { settingsEffects } from './settingsEffects'

/** Programs that never execute their arguments, unlike many others, such as `strace rm -rf src`. */
const programsWithoutExecution = /^(?:echo|printf|[ef]?grep|rg|man|which|type|command)$/

function neverRunsArguments(name: string): boolean {
  const { hasTextArguments, runs } = programOf(name) ?? {}
  return Boolean(hasTextArguments || runs?.scripts) || programsWithoutExecution.test(name)
}

/** Returns all effects of a program call that remain after it has ended. */
export function effectsOf(call: ShellCommand): Effect[] {
  const { name, args } = call
  if (args.some(({ text }) => text === '--help')) return redirectEffects(call)
  const [first, module, ...rest] = args
  if (/^python/.test(name) && first?.text === '-m' && module)
    return effectsOf({ ...call, name: module.text, args: rest })
  const hidden = hiddenCall(call)
  const kind = lastingKind(call)
  return [
    ...fileEffects(call),
    ...(programOf(name)?.changes?.effects?.(call) ?? []),
    ...settingsEffects(call),
    ...processEffects(call),
    ...(kind ? [{ kind }] : []),
    ...(hidden ? fileEffects(hidden) : []),
  ]
}

function lastingKind(call: ShellCommand): LastingKind | undefined {
  const { name, args } = call
  const words = args.map(({ text }) => text)
  // A whole command line in a variable is as unknown as text that is piped to a shell.
  const isWholeLine = name === unknownPart && args.length === 0 && !call.isInScript
  if (call.runsUnknownText || isWholeLine) return 'unknown'
  if (!fileDatabases.has(name) && findDangerousStatement(call)) return 'database'
  if (/^(?:scp|rsync|sftp)$/.test(name) && /^[\w.@-]+:/.test(words.at(-1) ?? '')) return 'remote'
  const [method] =
    name === 'curl' ? optionValues(readOptions(args, { valued: '-X --request' }), '-X --request') : []
  if (method?.text.toUpperCase() === 'DELETE' && !words.some(isOwnMachine)) return 'remote'
  if (/^pip\d?$/.test(name) && call.wrappers.some((wrapper) => projectEnvironments.has(wrapper)))
    return undefined
  const isRunning = !neverRunsArguments(name) && !isReadOnlyCall(name, args)
  return lastingKindOf(name, words) ?? (isRunning ? lastingKindOf('*', words) : undefined)
}

function isOwnMachine(address: string): boolean {
  return /^(?:https?:\/\/)?(?:localhost|127\.|0\.0\.0\.0|\[::1\])/.test(address)
}

/**
 * Returns the `rm` call in the arguments of an unknown program, or a call whose program is only known at runtime but
 * has the options of `rm`.
 */
function hiddenCall(call: ShellCommand): ShellCommand | undefined {
  const { name, args } = call
  const at = args.findIndex(({ text }) => /^(?:.*\/)?rm$/.test(text))
  if (at >= 0 && !neverRunsArguments(name) && /^-[a-z]*r|^--recursive$/i.test(args[at + 1]?.text ?? ''))
    return { ...call, name: 'rm', args: args.slice(at + 1), redirects: [] }
  const isUnknown = /[*?[\uFFFC]/.test(name) && args.some(({ text }) => /^-[dfiv]*r[dfirv]*$/i.test(text))
  return isUnknown ? { ...call, name: 'rm', redirects: [] } : undefined
}
