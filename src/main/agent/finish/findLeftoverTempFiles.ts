/*
 * Lists the workspace root without descending into folders, and keeps scratch files by name and
 * modification time.
 */
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'

interface LeftoverTempFile {
  name: string
  path: string
  mtimeMs: number
}

/**
 * Up to 12 characters may follow the underscore: _out1.txt matches, but out.txt and _a.b.log
 * don't.
 */
const tempFileName = /^_[a-z0-9_-]{0,12}\.(?:txt|log|tmp)$/i

/** Returns temporary files that a task has left in the root of its workspace, the newest first. */
export async function findLeftoverTempFiles(
  workspacePath: string,
  sinceMs: number,
  limit = 5,
): Promise<LeftoverTempFile[]> {
  // A start time of 0 would let every matching file through, however old.
  if (!workspacePath || !sinceMs) return []
  const entries = await readdir(workspacePath, { withFileTypes: true }).catch(() => [])
  const scratch = entries.filter((entry) => entry.isFile() && tempFileName.test(entry.name))
  const files = await Promise.all(
    scratch.map(async ({ name }) => {
      const path = join(workspacePath, name)
      // A file deleted since the listing has no time and is dropped, instead of failing the whole
      // search.
      const mtimeMs = (await stat(path).catch(() => undefined))?.mtimeMs
      return mtimeMs !== undefined && mtimeMs >= sinceMs ? [{ name, path, mtimeMs }] : []
    }),
  )
  return files
    .flat()
    .toSorted((a, b) => b.mtimeMs - a.mtimeMs)
    .slice(0, limit)
}
