import { basename, join } from 'node:path'
import { listFolder } from '../files/listFolder'

const deepest = 9
const mostEntries = 50_000

/** All files in a project with one of these names, the nearest to its top first. Hidden folders, packages and builds hold none. */
export async function findFilesNamed(names: string[], folder: string): Promise<Map<string, string[]>> {
  const found = new Map(names.map((name) => [name, [] as string[]]))
  const { entries } = await listFolder({
    folder,
    depth: deepest,
    limit: mostEntries,
    ignored: (path) => basename(path).startsWith('.') && !found.has(basename(path)),
  }).catch(() => ({ entries: [] }))
  for (const path of entries) if (!path.endsWith('/')) found.get(basename(path))?.push(join(folder, path))
  return found
}
