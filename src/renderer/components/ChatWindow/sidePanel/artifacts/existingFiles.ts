import { pathExists } from '../../../controls/files/pathExists'

/**
 * Returns the files that still exist. Files that can't be checked because of missing permissions are included, so that
 * opening them shows the reason.
 */
export async function existingFiles<File extends { path: string }>(files: readonly File[]): Promise<File[]> {
  const found = await Promise.all(files.map(({ path }) => pathExists(path)))
  return files.filter((_, at) => found[at] !== false)
}
