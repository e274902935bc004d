import type { Dirent } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { join } from 'node:path'
import type { FileTreeNode } from '../../../shared/hostApi/workspace'
import { isShown } from '../folders/skippedFolders'

const mostInFolder = 500
/** Folders below the one that was asked for. */
const deepestLevel = 5
/** More would neither reach the page in time nor be looked through. */
const mostInTree = 50_000
const readAtOnce = 32
const order = new Intl.Collator()

interface Place {
  path: string
  children: FileTreeNode[]
}

/** What lies below a folder; empty when it can't be read. Links to folders are shown but not followed. */
export async function readFileTree(folder: string): Promise<FileTreeNode[]> {
  const root: Place = { path: folder, children: [] }
  let level = [root]
  let count = 0
  for (let depth = 0; depth <= deepestLevel; depth++) {
    const next: Place[] = []
    for (let from = 0; from < level.length && count < mostInTree; from += readAtOnce) {
      const places = level.slice(from, from + readAtOnce)
      for (const folders of await Promise.all(places.map(fill))) next.push(...folders)
      count += places.reduce((sum, place) => sum + place.children.length, 0)
    }
    level = next
  }
  return root.children
}

/** Lists a folder, and answers the folders in it that can be gone into. */
async function fill(place: Place): Promise<Place[]> {
  const entries = await readdir(place.path, { withFileTypes: true }).catch(() => [])
  const found = await Promise.all(
    entries.filter(({ name }) => isShown(name)).map((entry) => describe(entry, join(place.path, entry.name))),
  )
  found.sort((a, b) => Number(b.isFolder) - Number(a.isFolder) || order.compare(a.name, b.name))
  const folders: Place[] = []
  for (const { name, path, isFolder, isLink } of found.slice(0, mostInFolder)) {
    const children: FileTreeNode[] = []
    place.children.push(isFolder ? { name, path, type: 'directory', children } : { name, path, type: 'file' })
    if (isFolder && !isLink) folders.push({ path, children })
  }
  return folders
}

async function describe(entry: Dirent, path: string) {
  const isLink = entry.isSymbolicLink()
  const isFolder = isLink
    ? await stat(path).then(
        (target) => target.isDirectory(),
        () => false, // it leads nowhere
      )
    : entry.isDirectory()
  return { name: entry.name, path, isFolder, isLink }
}
