import { dirname } from 'node:path'
import { isPathAllowed, isTemporary } from '../../../workspace/folders/pathRules'
import { globMatcher } from '../../../base/text/glob'
import { effectsOf } from '../effects/effectsOf'
import { isReadOnlyCall } from '../effects/fileRules'
import { programs } from '../programs/programs'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { plainWord } from '../reading/words/ShellWord'
import type { CommandPlace } from '../types'
import { containsClosed } from './places'

/** Program names with a pattern for the arguments, which are separated by spaces. */
type Rules = Record<string, RegExp>

/** Calls that show a page, a document or the project to the user. The browser or editor isn't part of the command. */
const showing: Rules = {
  'xdg-open':
    /^(?:https?:\/\/(?:localhost|127\.0\.0\.1)(?:[:/]\S*)?|[^-/~:][^:]*\.(?:html?|pdf|png|jpe?g|svg))$/,
  ...each('code codium cursor subl', /^(?:-[rng] )?(?![-/~])(?!.* [-/~])[^:]+$/),
}

/** Calls that need access to the user's other processes or to the desktop. They don't change files. */
const harmless: Rules = {
  // These options write files.
  ...each('lsof ss netstat pwdx', /^(?!.*(?:-\w*[DF]|--))[^/~]*$/),
  fuser: /^(?:[^/~]|\d\/(?:tcp|udp)\b)*$/,
  crontab: /^-l$/,
  systemctl:
    /^(?:--(?:user|no-pager) )*(?:status|is-|list-|show|cat|(?:re)?start|reload|daemon-reload)(?!.*(?:[/~]|\.target| -H| --ho))/,
  'notify-send': /^/,
}

const known: Rules = Object.fromEntries(
  programs.flatMap(({ names, changes }) =>
    changes?.outside ? names.split(' ').map((name) => [name, changes.outside!]) : [],
  ),
)

/**
 * Calls that delete or replace files, for which the sandbox would need access to the whole folder around them. They
 * can't do more than their arguments say.
 */
const replacing: Rules = {
  ...known,
  ...each('rm rmdir mv ln mkdir sed', /^/),
  cp: /^-[a-zA-Z]*[aRr]/,
  'ssh-keygen': /^(?!.*-[Dw] )/,
  sqlite3: /^(?:-\S+ )*\S+ \S/,
}

/** Calls that replace a file by one with content from their arguments. Scripts may use them for files that are allowed. */
const editing: Rules = { ...known, sed: /^/ }

/** Programs that have services of the system do something. */
const services: Rules = each('systemctl systemd-run gsettings dconf busctl gdbus dbus-send', /^/)

/** Programs that start commands later, which they read from their input. */
const schedulers: Rules = each('crontab at batch', /^/)

function each(programs: string, words: RegExp): Rules {
  return Object.fromEntries(programs.split(' ').map((program) => [program, words]))
}

/** The names of all programs that may run outside of the sandbox in some cases. */
export const outsidePrograms = {
  always: Object.keys({ ...harmless, ...showing }),
  editing: Object.keys(editing),
  agreed: Object.keys({ ...replacing, ...services, ...schedulers }),
}

/** A program call while the command runs. */
export interface RunningCall {
  name: string
  args: readonly string[]
  folder: string
}

const fits = (rules: Rules, { name, args }: Omit<RunningCall, 'folder'>): boolean =>
  Object.hasOwn(rules, name) && rules[name]!.test(args.join(' '))

export const isShowing = (call: RunningCall): boolean => fits(showing, call)

/** Whether a call may run outside of the sandbox without consent. */
export const isHarmless = (call: RunningCall): boolean => fits(harmless, call)

/** Returns the files that a call edits if all of them are allowed. */
export function allowedEdits(call: RunningCall, allowed: readonly string[]): string[] | undefined {
  if (!fits(editing, call)) return undefined
  const args = call.args.map((text) => plainWord(text))
  const changes = changesOf({
    ...call,
    args,
    wrappers: [],
    redirects: [],
    folders: [call.folder],
    isOuter: true,
  })
  return changes.length > 0 && changes.every((path) => allowed.includes(path)) ? changes : undefined
}

function changesOf(call: ShellCommand): string[] {
  return effectsOf(call).flatMap((effect) =>
    effect.kind === 'write' || effect.kind === 'delete' ? effect.places : [],
  )
}

/** A call in the command line that may run outside of the sandbox because the user has agreed to the command. */
export interface AgreedCall extends ShellCommand {
  /** The files and folders that it writes or deletes. */
  changes: string[]
}

export function findAgreedCalls(
  commands: readonly ShellCommand[],
  { workspace, allowedPaths }: CommandPlace,
): AgreedCall[] {
  // These paths are accessible in the sandbox, where another program could also replace a part of them by a link.
  const isInside = (path: string) =>
    isTemporary(path) || (isPathAllowed(path, workspace, allowedPaths) && !containsClosed(dirname(path)))
  // Another program could write to the input of a scheduler.
  const areAllKnown = commands.every(
    ({ name, args }) => Object.hasOwn(schedulers, name) || isReadOnlyCall(name, args),
  )
  return commands.flatMap((call) => {
    if (call.args.some(({ isUnknown }) => isUnknown)) return []
    const words = { name: call.name, args: call.args.map(({ text }) => text) }
    const changes = changesOf(call)
    const isReplacing = fits(replacing, words) && changes.length > 0 && !changes.some(isInside)
    const isService = fits(services, words) || (areAllKnown && fits(schedulers, words))
    const isAgreed = isReplacing || (isService && effectsOf(call).some(({ kind }) => kind === 'system'))
    return isAgreed ? { ...call, changes } : []
  })
}

/** Whether a running call is this one of the command line, in which a pattern can stand for several arguments. */
export function isSameCall({ name, args, folder }: RunningCall, known: ShellCommand): boolean {
  if (name !== known.name || !known.folders.includes(folder)) return false
  let at = 0
  for (const { text, isPattern } of known.args) {
    const start = at
    const isMatching = isPattern ? globMatcher(text) : undefined
    if (isMatching) while (at < args.length && isMatching(args[at]!.replace(/^\.?\//, ''))) at++
    else if (args[at] === text) at++
    if (at === start) return false
  }
  return at === args.length
}
