import { join } from 'node:path'
import type { FileTreeNode } from '../../../shared/hostApi/workspace'
import { readFolder } from './readFolder'

const mostInFolder = 500
/** Levels below the requested folder. */
const deepestLevel = 5
/** Limits the size of the answer: the page couldn't show more in time. */
const mostInTree = 50_000
const readAtOnce = 32

interface Place {
  path: string
  children: FileTreeNode[]
}

/** Returns the tree below a folder; empty if it can't be read. Links to folders are shown but not followed. */
export async function readFileTree(folder: string): Promise<FileTreeNode[]> {
  const root: Place = { path: folder, children: [] }
  let level = [root]
  let count = 0
  for (let depth = 0; depth <= deepestLevel; depth++) {
    const next: Place[] = []
    for (let from = 0; from < level.length && count < mostInTree; from += readAtOnce) {
      const places = level.slice(from, from + readAtOnce)
      for (const folders of await Promise.all(places.map(listInto))) next.push(...folders)
      count += places.reduce((sum, place) => sum + place.children.length, 0)
    }
    level = next
  }
  return root.children
}

/** Adds a folder's entries to its `children`, and returns the subfolders that are to be read next. */
async function listInto({ path: parent, children }: Place): Promise<Place[]> {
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
