import { basename, join } from 'node:path'
import { listFolder } from '../files/listFolder'

const deepest = 9
const mostEntries = 50_000

/** All files of a name in a project, the nearest to its top first. Hidden folders, packages and builds hold none. */
export async function findSameNameFiles(folder: string, name: string): Promise<string[]> {
  const { entries } = await listFolder({
    folder,
    depth: deepest,
    limit: mostEntries,
    ignored: (path) => basename(path).startsWith('.') && basename(path) !== name,
  }).catch(() => ({ entries: [] }))
  return entries
    .filter((path) => !path.endsWith('/') && basename(path) === name)
    .map((path) => join(folder, path))
}
