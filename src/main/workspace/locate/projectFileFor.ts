import { relative } from 'node:path'
import { findFilesNamed } from './findFilesNamed'

const partsOf = (path: string) => path.split(/[\\/]+/).filter(Boolean)

/** Returns the file of a project that a path from another machine means, as in the stack trace of a server. */
export async function projectFileFor(path: string, folder: string): Promise<string | undefined> {
  const name = partsOf(path).at(-1) ?? ''
  return fileWithLongestEnding(path, (await findFilesNamed([name], folder)).get(name) ?? [], folder)
}

/** Returns the file that has the most parts at its end in common with a path; undefined if several have. */
export function fileWithLongestEnding(
  path: string,
  files: readonly string[],
  folder: string,
): string | undefined {
  const wanted = partsOf(path).toReversed()
  const lengths = files.map((file) => {
    const parts = partsOf(relative(folder, file)).toReversed()
    const different = parts.findIndex((part, at) => part !== wanted[at])
    return different < 0 ? parts.length : different
  })
  const longest = Math.max(...lengths)
  const fitting = files.filter((_, at) => lengths[at] === longest)
  return fitting.length === 1 ? fitting[0] : undefined
}
