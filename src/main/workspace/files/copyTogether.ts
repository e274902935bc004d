import { lstat, mkdir, stat } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import type { CopiedTogether } from '../../../shared/hostApi/workspace'
import { failure } from '../../../shared/result'
import { commonFolder, isSubPath } from '../../base/files/paths'
import { copyInto, isCopy } from './entryActions'

/**
 * Copies files and keeps their paths relative to one another, so that a copied page still finds its pictures. If a
 * different file already exists at one of the target paths, all files are copied into a new subfolder.
 */
export async function copyTogether(sources: readonly string[], folder: string): Promise<CopiedTogether> {
  await stat(folder) // throws if the folder no longer exists, instead of creating it again
  const outside = sources.filter((source) => !isSubPath(folder, source)) // resolves links
  const common = commonFolder(outside)
  const isTogether = dirname(common) !== common // else they only share the disk
  const files = outside.map((source) => ({
    source,
    place: isTogether ? relative(common, source) : basename(source),
  }))
  const home =
    isTogether && files.length > 1 ? await freeTargetFolder(files, folder, basename(common)) : folder
  const failed: CopiedTogether['failed'] = []
  for (const { source, place } of files)
    try {
      const parent = dirname(join(home, place))
      await mkdir(parent, { recursive: true })
      await copyInto(source, parent, true)
    } catch (error) {
      failed.push({ path: source, error: failure(error).error })
    }
  return { ownFolder: home === folder ? undefined : basename(home), failed }
}

interface PlacedFile {
  source: string
  place: string
}

async function freeTargetFolder(files: PlacedFile[], folder: string, name: string): Promise<string> {
  const fits = async (home: string) => {
    for (const { source, place } of files)
      if (!(await isFreeFor(source, join(home, place), folder))) return false
    return true
  }
  if (await fits(folder)) return folder
  for (let number = 1; ; number++) {
    const home = join(folder, number === 1 ? name : `${name} (${number})`)
    if (await fits(home)) return home
  }
}

/** Whether the target doesn't exist or is already a copy of the source. False if a link leads out of the folder. */
async function isFreeFor(source: string, target: string, folder: string): Promise<boolean> {
  if (!isSubPath(folder, target)) return false
  try {
    await lstat(target)
  } catch (error) {
    const { code } = error as NodeJS.ErrnoException
    if (code === 'ENOENT') return true
    if (code === 'ENOTDIR') return false // a file has the name of a folder
    throw error
  }
  return isCopy(source, target)
}
