import { join } from 'node:path'
import { userDataFolder } from '../../../base/program/appFolders'
import { expandHomePath } from '../../../base/files/paths'
import { anyGlob } from '../../../base/text/glob'
import { isOffLimits } from '../../../workspace/folders/pathRules'
import { programOf } from '../programs/programs'
import { withoutPattern } from '../reading/words/readOptions'
import type { ShellCommand } from '../reading/words/ShellCommand'
import { placesOf } from '../reading/words/ShellWord'

/** Limits the number of paths, because each is looked up on the disk. */
const maxPaths = 500
/** Programs whose text arguments can mention files without opening them. */
const programsWithTextArguments = new Set(['echo', 'printf'])

/** Returns the first path in the commands or code that only the user may open. Reading is not allowed, either. */
export function findClosedPath(
  commands: readonly ShellCommand[],
  code: { text?: string; folder: string } = { folder: '' },
): string | undefined {
  const named = commands.flatMap(({ name, args, redirects, folders }) => {
    const words = [...withoutPattern({ name, args }), ...redirects.map(({ target }) => target)].map(
      ({ text }) => text,
    )
    const isText = programOf(name)?.hasTextArguments || programsWithTextArguments.has(name)
    const inside = isText ? [] : words.flatMap(pathsIn)
    return [...words, ...inside].flatMap((path) => placesAt(path, folders))
  })
  const inCode = pathsIn(code.text ?? '').flatMap((path) => placesAt(path, [code.folder]))
  return [...new Set([...named, ...inCode])]
    .slice(0, maxPaths)
    .find((place) => isOffLimits(place) || findsSecrets(place))
}

/** Returns the paths within a text, such as `--file=x/y`, `-d @x/y` or code. */
function pathsIn(text: string): string[] {
  return text.split(/[\s'"`()=,;@]+/).filter((part) => /[\\/]/.test(part))
}

function placesAt(path: string, folders: readonly string[]): string[] {
  return placesOf({ text: expandHomePath(path), isPattern: false }, folders)
}

function findsSecrets(place: string): boolean {
  if (!/[*?[]/.test(place)) return false
  const isMeant = anyGlob([place])
  const depthOf = (path: string) => path.split(/[\\/]/).length
  // The matcher also accepts names at any depth, but "/*" only means what is in the top folder.
  return ['secrets.key', 'secrets.json']
    .map((name) => join(userDataFolder(), name))
    .some(
      (path) =>
        (place.includes('**') || depthOf(place) === depthOf(path)) && isMeant(path.replace(/^\//, '')),
    )
}
