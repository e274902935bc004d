import { join } from 'node:path'
import type { FileTreeNode } from '../../../shared/hostApi/workspace'
import { readFolder } from './readFolder'

const mostInFolder = 500
/** Folders below the one that was asked for. */
const deepestLevel = 5
/** More would neither reach the page in time nor be looked through. */
const mostInTree = 50_000
const readAtOnce = 32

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
async function fill({ path: parent, children }: Place): Promise<Place[]> {
  const read = await readFolder(parent).catch(() => undefined)
  if (!read) return []
  const places: Place[] = []
  for (const name of read.folders.slice(0, mostInFolder)) {
    const place: Place = { path: join(parent, name), children: [] }
    children.push({ name, type: 'directory', ...place })
    if (!read.links.has(name)) places.push(place)
  }
  for (const name of read.files.slice(0, mostInFolder - children.length))
    children.push({ name, path: join(parent, name), type: 'file' })
  return places
}
