import { join } from 'node:path'
import { homeFolder } from '../../../base/program/appFolders'
import { entryAt, isFolder } from '../../../base/files/fileEntry'
import { isPathAllowed, isPersonal } from '../../../workspace/folders/pathRules'
import { isReadOnlyCall } from '../effects/fileRules'
import { programOf } from '../programs/programs'
import { commandLine, wordsOf, type ShellCommand } from '../reading/words/ShellCommand'
import { fixedFolder, unknownPart } from '../reading/words/ShellWord'
import { runsElsewhere } from '../reading/wrappers'
import type { CommandPlace } from '../types'
import { pathsNamedBy } from './namedPaths'

/** Programs that only use the name, size or existence of a file, not its content. */
const programsUsingOnlyNames =
  /^(?:ls|dir|stat|test|\[|\[\[|du|df|which|where|type|basename|dirname|realpath|readlink|echo|printf|cd|pushd|mkdir|touch|export|set|unset|local|read|chmod|chown|rm|rmdir)$/
const searches = /^(?:find|fd|fdfind|tree|rg|ag|ack|rgrep)$/
const startupFile = /\/(?:\.(?:bash|zsh)rc|\.(?:bash_|z)?profile|\.zshenv|activate)$/

/** Returns the user's files outside of the task's folders that commands read. */
export function readsOutside(commands: readonly ShellCommand[], place: CommandPlace): string[] {
  const { workspace, allowedPaths = [], outputDir = workspace } = place
  const isOutside = (path: string) =>
    isPersonal(path) && ![workspace, ...allowedPaths, outputDir].some((folder) => isPathAllowed(path, folder))
  return [...new Set(commands.flatMap(readBy))].filter(isOutside)
}

/** Programs that print the user's keys and passwords without a file in their arguments, and the files that contain them. */
const secretStores: [call: RegExp, place: string][] = [
  [/^gpg2? .*--export-secret/, '.gnupg'],
  [/^pass (?!(?:ls|list|find|git|init|generate|--?[vh])\b)\S/, '.password-store'],
  [/^secret-tool (?:lookup|search)\b/, '.local/share/keyrings'],
  [/^security (?:find-\S+-password|dump-keychain|export)\b/, 'Library/Keychains'],
]

function secretsPrintedBy(call: ShellCommand): string[] {
  const words = wordsOf(call)
  const known = (programOf(call.name)?.prints?.secrets ?? []).filter(([calls]) => calls.test(words))
  const line = commandLine(call)
  return [...known, ...secretStores.filter(([calls]) => calls.test(line))].map(([, place]) =>
    join(homeFolder(), place),
  )
}

const isNaming = (name: string, isDeep: boolean) =>
  programsUsingOnlyNames.test(name) && !(name === 'ls' && isDeep)

function readBy(call: ShellCommand): string[] {
  const { name, args } = call
  const isDeep = searches.test(name) || args.some(({ text }) => /^-[a-zA-Z]*[rR]|^--recursive$/.test(text))
  if (runsElsewhere(call)) return []
  const isSourced = name === 'source' || name === '.'
  // Input from redirects is read even if the arguments aren't.
  const read = isNaming(name, isDeep) ? { ...call, args: [] } : call
  const named = pathsNamedBy(read).flatMap((path) => {
    const folder = fixedFolder(path)
    if (folder === undefined || (isSourced && startupFile.test(path))) return []
    // For a pattern, returns the folder that contains the files.
    const isPattern = folder !== path
    if (!entryAt(folder) || path.startsWith(`/${unknownPart}`)) return []
    if (isPattern) return [folder]
    return isFolder(path) && isReadOnlyCall(name, args) && !isDeep ? [] : [path]
  })
  return [...named, ...secretsPrintedBy(call)]
}
