import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { FolderContent } from '../../../shared/hostApi/workspace'
import { isKeptByPrograms, isShown } from '../folders/skippedFolders'

const { compare } = new Intl.Collator(undefined, { numeric: true })

interface ReadFolder extends FolderContent {
  /** The names in `folders` that are links. */
  links: Set<string>
}

/** Lists one folder for the page: folders and files, each sorted by name. */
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
  // In large folders, sorting by code units first halves the time of the collator's sort.
  for (const names of [read.folders, read.files]) names.sort().sort(compare)
  return read
}

async function followed(folder: string, name: string) {
  const target = await stat(join(folder, name)).catch(() => undefined) // undefined for a broken link
  return { name, leadsToFolder: target?.isDirectory() ?? false }
}
