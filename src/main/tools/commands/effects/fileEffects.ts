import { programOf } from '../programs/programs'
import { foundBy } from '../reading/findCommand'
import { hasOption, optionValues, readOptions, type CallOptions } from '../reading/words/readOptions'
import { wordsOf, type ShellCommand } from '../reading/words/ShellCommand'
import { placesOf, type ShellWord } from '../reading/words/ShellWord'
import { fileDatabases, onlyReads } from './databaseStatements'
import type { FileEffect } from './Effect'
import { fileRuleOf, isUnknownProgram } from './fileRules'

const recursive = '-r -R -Recurse -recurse --recursive --no-preserve-root'
/** Options with which formatters and similar programs overwrite their input files. */
const writesBack = '--write --fix --in-place'
/** Programs whose options look like `/s`. */
const windowsPrograms = new Set('del erase rd rmdir copy move ren xcopy robocopy'.split(' '))
const alwaysRecursive = new Set(['rimraf', 'del-cli'])

/** Returns the files that a call changes through its arguments and redirects. */
export function fileEffects(call: ShellCommand): FileEffect[] {
  return [...redirectEffects(call), ...wordEffects(call)]
}

/** Whether the path that a call writes to is a folder. */
export function createsFolder(call: ShellCommand): boolean {
  return (
    programOf(call.name)?.changes?.makesFolders?.test(wordsOf(call)) ?? /^(?:mkdir|unzip|7z)$/.test(call.name)
  )
}

export function redirectEffects(call: ShellCommand): FileEffect[] {
  return call.redirects
    .filter(({ operator, target }) => operator.includes('>') && !/^(?:\d+|-)$/.test(target.text))
    .map(({ target }) => effect('write', target, call))
}

function wordEffects(call: ShellCommand): FileEffect[] {
  const { name, args } = call
  if (name === 'find') return foundEffects(call)
  if (name === 'tar') return tarEffects(call)
  if (name === 'dd') return effects('write', argumentsNamed(args, 'of='), call)
  if (fileDatabases.has(name) && onlyReads(call)) return []
  const rule = fileRuleOf(name)
  const { into = '', valued = '', script } = rule
  if (/^g?awk$/.test(name) && args.some(({ text }) => text === 'inplace'))
    return effects(
      'write',
      args.filter(({ text }) => text !== 'inplace'),
      call,
    )
  const words = windowsPrograms.has(name) ? args.filter(({ text }) => !/^\/[a-z]+(?::|$)/i.test(text)) : args
  const given = readOptions(words, { valued: [into, valued, script].join(' ') })
  const named = effects('write', optionValues(given, into), call)
  if (hasOption(given, '--help --version --dry-run --dryrun -WhatIf')) return []
  if (rule.only && !hasOption(given, rule.only)) return named
  if (rule.not && hasOption(given, rule.not)) return named
  const operands = script && !hasOption(given, script) ? given.operands.slice(1) : given.operands
  if (isUnknownProgram(rule) && operands.length < 2)
    return [...named, ...(hasOption(given, writesBack) ? effects('write', operands, call) : [])]
  const isRecursive =
    alwaysRecursive.has(name) || hasOption(given, recursive) || args.some(({ text }) => /^\/s$/i.test(text))
  // If an option gives the target, all operands are sources.
  const pick = (range: [number, number?] | undefined) =>
    range ? (named.length > 0 ? operands : operands.slice(...range)) : []
  const changed = effects('change', pick(rule.changes), call, isRecursive)
  // Only moves both change some operands and write to others.
  const movedFrom = changed.flatMap(({ places }) => places)
  const withSources = (effect: FileEffect) => (movedFrom.length > 0 ? { ...effect, movedFrom } : effect)
  return [
    ...effects('delete', pick(rule.deletes), call, isRecursive),
    ...changed,
    ...named.map(withSources),
    ...(named.length > 0 ? [] : effects('write', pick(rule.writes), call).map(withSources)),
    ...furtherEffects(call, given),
  ]
}

/** Returns effects of a few programs that the rules can't describe. */
function furtherEffects(call: ShellCommand, given: CallOptions): FileEffect[] {
  const { name, args } = call
  const { operands } = given
  const destination = operands.slice(-1)
  if (name === 'ln' || (name === 'cp' && hasOption(given, '-l -s --link --symbolic-link')))
    return linkEffects(call, given)
  if (name === 'zip' && hasOption(given, '-m')) return effects('delete', operands.slice(1), call, true)
  if (name === 'install' && hasOption(given, '-d')) return effects('write', operands, call)
  if (name === 'rsync')
    return [
      ...(given.options.some(({ name }) => /^--del/.test(name))
        ? effects('delete', destination, call, true)
        : []),
      ...(hasOption(given, '--remove-source-files')
        ? effects('delete', operands.slice(0, -1), call, true)
        : []),
    ]
  if (name !== 'robocopy') return []
  const has = (names: RegExp) => args.some(({ text }) => names.test(text))
  return [
    ...(has(/^\/(?:mir|purge)$/i) ? effects('delete', operands.slice(1, 2), call, true) : []),
    ...(has(/^\/move?$/i) ? effects('delete', operands.slice(0, 1), call, true) : []),
  ]
}

function linkEffects(call: ShellCommand, given: CallOptions): FileEffect[] {
  const [target, name] = given.operands
  if (!target) return []
  // Writing through a hard link changes the original file.
  if (!hasOption(given, '-s --symbolic --symbolic-link'))
    return effects('change', given.operands.slice(0, -1), call)
  const made = effect('change', name ?? { ...target, text: target.text.replace(/^.*\//, '') }, call)
  return [{ ...made, leadsTo: placesOf(target, call.folders) }]
}

function foundEffects(call: ShellCommand): FileEffect[] {
  const { args } = call
  const written = args.filter((_word, at) => /^-f(?:print|ls)/.test(args[at - 1]?.text ?? ''))
  const has = (option: string) => args.some(({ text }) => text === option)
  const isDeleting = has('-delete') && !has('-empty')
  return [
    ...(isDeleting ? effects('delete', foundBy(args), call, true) : []),
    ...effects('write', written, call),
  ]
}

function tarEffects(call: ShellCommand): FileEffect[] {
  const [mode, ...rest] = call.args
  // The first argument of tar contains options, with or without a dash.
  const args = mode && !mode.text.startsWith('-') ? [{ ...mode, text: `-${mode.text}` }, ...rest] : call.args
  const given = readOptions(args, {
    valued: '-f -C -X -T -b --file --directory --exclude --exclude-from --transform',
  })
  const isRead = hasOption(given, '-x -t --extract --get --list')
  return [
    ...effects(
      'write',
      isRead ? optionValues(given, '-C --directory') : optionValues(given, '-f --file'),
      call,
    ),
    ...(hasOption(given, '--remove-files') ? effects('delete', given.operands, call, true) : []),
  ]
}

function argumentsNamed(args: readonly ShellWord[], name: string): ShellWord[] {
  return args.flatMap((word) =>
    word.text.startsWith(name) ? [{ ...word, text: word.text.slice(name.length) }] : [],
  )
}

function effects(
  kind: FileEffect['kind'],
  targets: readonly ShellWord[],
  call: ShellCommand,
  isRecursive = false,
): FileEffect[] {
  return targets.map((target) => ({ ...effect(kind, target, call), ...(isRecursive && { isRecursive }) }))
}

function effect(kind: FileEffect['kind'], target: ShellWord, { folders }: ShellCommand): FileEffect {
  return { kind, target, places: placesOf(target, folders) }
}
