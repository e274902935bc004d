import { isFile } from '../../../base/files/fileEntry'
import { isNamedInside } from '../../../base/files/paths'
import { NO_EFFECTS } from '../../registry/BaseTool'
import type { CallEffects } from '../../registry/types'
import { programOf } from '../programs/programs'
import { readCommands } from '../reading/readCommands'
import { wordsOf, type ShellCommand } from '../reading/words/ShellCommand'
import { placesOf } from '../reading/words/ShellWord'
import type { CommandPlace } from '../types'
import { isSandboxOn } from '../sandbox/sandbox'
import { affectedEntries } from './affectedEntries'
import type { Effect } from './Effect'
import { effectsOf } from './effectsOf'
import { changesOnlyOperands, isReadOnlyCall, worksOnFiles } from './fileRules'

/** Returns the effects of a command line, so that the affected files can be backed up before. */
export function callEffects(line: string, place: CommandPlace): CallEffects {
  const commands = readCommands(line, place.folder)
  const canWriteAnything = !onlyReads(commands) || (!isSandboxOn() && isComputed.test(line))
  return {
    ...NO_EFFECTS,
    reads: [...new Set(commands.filter(({ name }) => showsText.test(name)).flatMap(filesNamedBy))],
    ...(canWriteAnything && affectedEntries(line, place)),
    canWriteAnything,
    changesOnlyNamed: !isComputed.test(line) && commands.every(changesOnlyNamedFiles),
    isReadOnlyCommand: commands.flatMap(effectsOf).length === 0 && commands.every(onlyDisplays),
    onlyChangesFiles: commands.every((command) => onlyChangesFiles(command, place.workspace)),
    usesNetwork: true,
    mustRunInOrder: true,
  }
}

/** Whether a command can't change any files but those in its arguments and redirects. */
function changesOnlyNamedFiles(command: ShellCommand): boolean {
  const areKnown = effectsOf(command).every(
    (effect) => 'places' in effect && effect.places.length > 0 && !effect.target.isUnknown,
  )
  return areKnown && changesOnlyOperands(command.name, command.args)
}

/** Whether commands only look at something. The sandbox holds them to that, so no snapshot is needed before. */
export const onlyReads = (commands: readonly ShellCommand[]): boolean =>
  commands.every((command) => isReadOnly(command) && effectsOf(command).length === 0)

/** Whether a command is a known tool that reads or changes files, and runs no program of the project. */
export const onlyHandlesFiles = (command: ShellCommand): boolean =>
  isReadOnly(command) || effectsOf({ ...command, redirects: [] }).some((effect) => 'places' in effect)

/** Whether all that a command can do is to change files in the workspace. */
function onlyChangesFiles(command: ShellCommand, workspace: string): boolean {
  const isInside = (path: string) => path === '/dev/null' || isNamedInside(workspace, path)
  const isChange = (effect: Effect) =>
    'places' in effect
      ? effect.places.length > 0 && effect.places.every(isInside)
      : effect.kind === 'restore' || effect.kind === 'clean'
  const effects = effectsOf(command)
  const isKnown = isReadOnly(command) || (effects.length > 0 && worksOnFiles(command.name))
  return isKnown && effects.every(isChange)
}

/** Matches text that the shell computes, which can contain commands in ways that nobody expects. */
const isComputed = /[$`]|[<>]\(/

const showsText = /^(?:cat|head|tail|less|more|bat|nl|[ef]?grep|rg|ag|g?sed|[gm]?awk|get-content|type)$/

function isReadOnly(call: ShellCommand): boolean {
  return programOf(call.name)?.onlyReads?.test(wordsOf(call)) || isReadOnlyCall(call.name, call.args)
}

const pipDisplays = /^(?:list|show|freeze)$/
const printers = /^(?:g?sed|sort|uniq|yq)$/
/** These programs access other machines, so they don't only display something on this one. */
const networkProbes = /^(?:ping|dig|nslookup)$/

/** Whether a command usually only displays something. If it could still change files, they are backed up anyway. */
function onlyDisplays(command: ShellCommand): boolean {
  const { name, args } = command
  const [first = '', second] = args.map(({ text }) => text)
  if (isReadOnly(command)) return !networkProbes.test(name)
  if (printers.test(name) || (!second && /^(?:-v|-V|--?version|--help)$/.test(first))) return true
  return programOf(name)?.prints?.only?.test(wordsOf(command)) || (name === 'pip' && pipDisplays.test(first))
}

function filesNamedBy({ args, folders }: ShellCommand): string[] {
  return args
    .flatMap((word) => (word.isUnknown || word.isPattern ? [] : placesOf(word, folders)))
    .filter(isFile)
}
