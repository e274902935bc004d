import { readdirSync } from 'node:fs'
import { basename, join, relative, sep } from 'node:path'
import { isFile, isFolder } from '../../../base/files/fileEntry'
import { isNamedInside } from '../../../base/files/paths'
import { globMatcher } from '../../../base/text/glob'
import { isTemporary } from '../../../workspace/folders/pathRules'
import type { CallEffects } from '../../registry/types'
import { programOf } from '../programs/programs'
import { languageOf, readCodeTokens } from '../reading/code/codeTokens'
import { readCommands } from '../reading/readCommands'
import { scriptReader } from '../reading/scriptFiles'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { fixedFolder, placesOf, plainWord, unknownPart, type ShellWord } from '../reading/words/ShellWord'
import type { Command, CommandPlace } from '../types'
import type { FileEffect } from './Effect'
import { effectsOf } from './effectsOf'
import { changesOnlyOperands, isCopying, isReadOnlyCall, worksOnFiles } from './fileRules'

const maxEntries = 20_000

/**
 * Returns the files and folders that a command may change or delete, as far as it names them, also in the scripts that it
 * runs. Patterns are expanded. If names are only known at runtime, the folder that contains them is returned.
 */
export function affectedEntries(
  command: Command,
  place: CommandPlace,
): Required<Pick<CallEffects, 'named' | 'removes'>> {
  const { folder, workspace, allowedPaths = [] } = place
  const commands = readCommands(command, folder, { readFile: scriptReader(place) })
  const changes = commands.flatMap((call) =>
    effectsOf(call).flatMap((effect) =>
      'places' in effect ? entriesOf(effect, call, commands).map((path) => ({ path, effect, call })) : [],
    ),
  )
  const isInside = (path: string) => [workspace, ...allowedPaths].some((each) => isNamedInside(each, path))
  const changed = changes.map(({ path }) => path).filter((path) => isInside(path) || !isScratch(path))
  const removed = changes.filter(({ effect, call }) => effect.kind === 'delete' && !call.isOwnScript)
  const removedBy = ({ path, effect }: { path: string; effect: FileEffect }) => {
    const patterns = effect.places.filter((place) => place.includes('**') && !place.includes(unknownPart))
    return patterns.length > 0 ? patterns : [path]
  }
  return {
    named: [...new Set([...changed, ...commands.flatMap(mentionedFiles).filter(isInside)])],
    removes: [...new Set(removed.flatMap(removedBy).filter(isInside))],
  }
}

/**
 * Returns the entries that an effect changes. Copying to an existing folder only replaces entries of the same name. If
 * earlier ones of the `commands` may fill the source, these aren't known, and the folder is returned that contains them.
 */
export function entriesOf(
  { kind, places }: FileEffect,
  call: ShellCommand,
  commands: readonly ShellCommand[],
): string[] {
  const { name, args, folders } = call
  const earlier = commands.slice(0, commands.indexOf(call))
  return places.flatMap(entriesAt).flatMap((path) => {
    if (kind !== 'write' || !isCopying(name) || !isFolder(path)) return [path]
    return args.flatMap((word) =>
      placesOf(word, folders).flatMap((source) => {
        if (source === path) return []
        const isUnseen = worksOnFiles(name) && !isFile(source) && mayBeFilled(source, earlier)
        const copy = copiesContent(word) ? path : join(path, basename(source))
        if (isUnseen) return copy === source ? [] : [copy]
        return entriesAt(source).flatMap((each) => (each === path ? [] : replacedBy(each, path)))
      }),
    )
  })
}

/** Whether the entries in a folder are copied, as with "new/.", and not the folder itself. */
const copiesContent = ({ text, isPattern }: ShellWord) => isPattern || /(?:^|[/\\])\.{0,2}$/.test(text)

/** Whether the content of a path can't be known before these calls have run. */
function mayBeFilled(path: string, calls: readonly ShellCommand[]): boolean {
  const source = fixedFolder(path)
  if (source === undefined || path.includes(unknownPart)) return true
  const isNear = (place: string) => {
    const changed = fixedFolder(place)
    return changed === undefined || isNamedInside(source, changed) || isNamedInside(changed, source)
  }
  return calls.some(
    (call) =>
      !changesOnlyOperands(call.name, call.args) ||
      effectsOf(call).some((effect) => 'places' in effect && effect.places.some(isNear)),
  )
}

/** Returns the entries of a folder that a copy of a file, or of everything in another folder, replaces. */
function replacedBy(source: string, folder: string): string[] {
  const copy = join(folder, basename(source))
  if (!isFolder(source)) return [copy]
  const found: string[] = []
  const open = ['']
  for (let name = open.pop(); name !== undefined && found.length < maxEntries; name = open.pop())
    for (const entry of namesIn(join(source, name))) {
      const inside = join(name, entry)
      if (isFolder(join(source, inside))) open.push(inside)
      else found.push(...[join(folder, inside), join(copy, inside)].filter(isFile))
    }
  return found
}

/** Expands a path with patterns to the existing entries. */
export function entriesAt(path: string): string[] {
  const start = fixedFolder(path)
  if (start === undefined || start === path) return [path]
  const names = relative(start, path).split(sep)
  if (path.includes(unknownPart) || names.includes('**')) return [start]
  return names.reduce(
    (found, name) => {
      const isMatch = globMatcher(name.replace(/\[[^\]]*\]/g, '?'))
      const isShown = (entry: string) => !entry.startsWith('.') || name.startsWith('.')
      return found
        .flatMap((folder) =>
          namesIn(folder).flatMap((entry) => (isShown(entry) && isMatch(entry) ? join(folder, entry) : [])),
        )
        .slice(0, maxEntries)
    },
    [start],
  )
}

/** Returns the files in the arguments of a program, and in the texts of the code that it runs. It may change any of them. */
function mentionedFiles({ name, args, folders, code }: ShellCommand): string[] {
  if (programOf(name)?.changes?.effects || isReadOnlyCall(name, args)) return []
  const language = languageOf(name)
  const tokens = code && language ? readCodeTokens(code, language) : []
  const texts = tokens.flatMap(({ kind, text }) =>
    kind === 'text' && text.length < 200 ? plainWord(text) : [],
  )
  const isName = ({ isUnknown, isPattern }: ShellWord) => !isUnknown && !isPattern
  return [...args, ...texts].filter(isName).flatMap((word) => placesOf(word, folders).filter(isFile))
}

const isScratch = (path: string): boolean => isTemporary(path) || /^\/(?:dev|proc)\//.test(path)

function namesIn(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return [] // a file, or a folder without permission
  }
}
