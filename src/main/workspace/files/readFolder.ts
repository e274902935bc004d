import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { FolderContent } from '../../../shared/hostApi/workspace'
import { isKeptByPrograms, isShown } from '../folders/skippedFolders'

const { compare } = new Intl.Collator(undefined, { numeric: true })

interface ReadFolder extends FolderContent {
  /** Those of the folders that are links to one. */
  links: Set<string>
}

/** What lies in one folder, for the user's eyes. */
export async function readFolder(folder: string, withHidden = false): Promise<ReadFolder> {
  const isListed = withHidden ? (name: string) => !isKeptByPrograms(name) : isShown
  const read: ReadFolder = { folders: [], files: [], links: new Set() }
  const links: string[] = []
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (!isListed(entry.name)) continue
    if (entry.isSymbolicLink()) links.push(entry.name)
    else (entry.isDirectory() ? read.folders : read.files).push(entry.name)
  }
  for (const { name, leadsToFolder } of await Promise.all(links.map((name) => followed(folder, name)))) {
    ;(leadsToFolder ? read.folders : read.files).push(name)
    if (leadsToFolder) read.links.add(name)
  }
  // Of a large folder the plain order, found first, saves half the time.
  for (const names of [read.folders, read.files]) names.sort().sort(compare)
  return read
}

async function followed(folder: string, name: string) {
  const target = await stat(join(folder, name)).catch(() => undefined) // it leads nowhere
  return { name, leadsToFolder: target?.isDirectory() ?? false }
}
