import { basename, join } from 'node:path'
import { listFolder } from '../files/listFolder'

const deepest = 9
const mostEntries = 50_000

/**
 * Finds all files in a project with one of these names, top folders first. Skips hidden folders, packages and builds.
 */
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
