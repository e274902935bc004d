import { create } from 'zustand'
import type { FolderContent } from '../../../../../shared/hostApi/workspace'
import { movedPath, parentOf, pathIn } from '../../../../fileTypes/paths'
import { areHiddenShown } from '../../folder/hiddenFiles'

/** The entries of a folder, or why they can't be read. */
type Content = FolderContent | { error: string }

/** The entry whose name is being typed: a new one, or one that is being renamed. */
export type Naming = { kind: 'file' | 'folder'; parent: string } | { kind: 'rename'; path: string }

export interface Tree {
  root: string | null
  /** The contents of the folders that have been read, by path. */
  read: Map<string, Content>
  unfolded: Set<string>
  naming: Naming | null
}

const nothing = (): Omit<Tree, 'root'> => ({ read: new Map(), unfolded: new Set(), naming: null })

export const useTree = create<Tree>()(() => ({ root: null, ...nothing() }))

/** The last request for each folder. Results of earlier requests are ignored. */
const lastRequests = new Map<string, number>()
let requests = 0

export async function showRoot(root: string): Promise<void> {
  if (useTree.getState().root !== root) useTree.setState({ root, ...nothing() })
  await refreshTree()
}

/** Reads all known folders again. */
export async function refreshTree(): Promise<void> {
  const { root, read } = useTree.getState()
  if (root) await readFolders([root, ...read.keys()])
}

export async function unfold(...folders: string[]): Promise<void> {
  useTree.setState(({ unfolded }) => ({ unfolded: new Set([...unfolded, ...folders]) }))
  await readFolders(folders)
}

export function fold(folder: string): void {
  useTree.setState(({ unfolded }) => ({ unfolded: new Set([...unfolded].filter((path) => path !== folder)) }))
}

/**
 * Reads again the folders in which entries were created, removed or renamed. Paths are relative to the root.
 */
export async function refreshChanged(createdOrRemoved: Set<string>): Promise<void> {
  const { root, read } = useTree.getState()
  if (!root) return
  if (createdOrRemoved.has('')) return readFolders([...read.keys()])
  const paths = new Set([...createdOrRemoved].map((path) => pathIn(root, path)))
  const parents = new Set([...paths].map(parentOf))
  // A folder that was created again may have other entries
  // than before, but the event names only the folder itself.
  const isNew = (folder: string): boolean => folder !== root && (paths.has(folder) || isNew(parentOf(folder)))
  await readFolders([...read.keys()].filter((folder) => parents.has(folder) || isNew(folder)))
}

/** Keeps a moved folder unfolded. */
export function updateTreePaths(from: string, to: string): void {
  useTree.setState(({ read, unfolded }) => ({
    read: new Map([...read].map(([path, content]) => [movedPath(path, from, to), content])),
    unfolded: new Set([...unfolded].map((path) => movedPath(path, from, to))),
  }))
}

/** Reads folders again if they have been read before, and resolves when the tree shows the result. */
export async function refreshFolders(folders: string[]): Promise<void> {
  const { read } = useTree.getState()
  await readFolders(folders.filter((folder) => read.has(folder)))
}

async function readFolders(folders: string[]): Promise<void> {
  const paths = [...new Set(folders)]
  const request = ++requests
  for (const path of paths) lastRequests.set(path, request)
  const { root } = useTree.getState()
  const results = await Promise.all(paths.map((path) => hostApi.workspace.listFolder(path, areHiddenShown())))
  useTree.setState((tree) => {
    if (tree.root !== root) return tree
    const news = results
      .map((result, at) => [paths[at]!, result] as const)
      .filter(([path, result]) => lastRequests.get(path) === request && !isSame(tree.read.get(path), result))
    return news.length > 0 ? { read: new Map([...tree.read, ...news]) } : tree
  })
}

function isSame(one: Content | undefined, other: Content): boolean {
  if (!one || 'error' in one || 'error' in other) return false
  return isSameList(one.folders, other.folders) && isSameList(one.files, other.files)
}

const isSameList = (one: string[], other: string[]) =>
  one.length === other.length && one.every((name, at) => name === other[at])
