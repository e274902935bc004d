import { pathExists } from '../../../controls/files/pathExists'

/**
 * Some files may have been deleted or renamed since they were made. What can't be looked at, for want of rights, has
 * not gone: whoever needs it is told why.
 */
export async function whichAreThere<File extends { path: string }>(files: readonly File[]): Promise<File[]> {
  const found = await Promise.all(files.map(({ path }) => pathExists(path)))
  return files.filter((_, at) => found[at] !== false)
}
