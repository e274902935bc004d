import { basename } from 'node:path'
import { outputFolderName } from '../folders/skippedFolders'
import type { Difference } from './findMoves'
import type { Change } from './snapshot'
import { foldersAbove } from './bytePaths'
import { isClosed, type SnapshotHistory } from './SnapshotHistory'
import type { Entry } from './snapshotLog'

type FolderChange = Pick<Change, 'kind' | 'before' | 'after' | 'isSide'> & { path: string }

/** Finds folders that are new, deleted, or have other permissions. Most of them have changed along with their files. */
export function findFolderChanges(
  paths: readonly string[],
  files: readonly Difference[],
  history: SnapshotHistory,
  snapshot: number,
): FolderChange[] {
  // Includes paths where a file has replaced a folder or the reverse, because the user sees one change there.
  const withFiles = new Set(files.flatMap(({ path }) => [path, ...foldersAbove(path)]))
  const isNew = (path: string) =>
    modeOf(history.at(path, snapshot)) === undefined && modeOf(history.latest(path)) !== undefined
  const withFolders = new Set(paths.filter(isNew).flatMap(foldersAbove))
  const isGone = (path: string) =>
    modeOf(history.at(path, snapshot)) !== undefined && history.latest(path) === null
  return paths.flatMap((path): FolderChange | [] => {
    const [before, after] = [modeOf(history.at(path, snapshot)), modeOf(history.latest(path))]
    if (before === after || (before === undefined && history.isInClosedFolder(path, snapshot))) return []
    if (path === '' && (before === undefined || after === undefined)) return [] // the task's own folder
    // The content of a folder that wasn't read is unknown, so it is neither new nor deleted.
    if (isClosed(history.at(path, snapshot)) || isClosed(history.latest(path))) return []
    const kind = before === undefined ? 'added' : after === undefined ? 'deleted' : 'modified'
    const isAlong = kind === 'added' && withFolders.has(path)
    // The program itself creates the output folder before code runs that may use it.
    const isOfProgram = basename(path) === outputFolderName
    const isSide = isOfProgram || isAlong || withFiles.has(path) || foldersAbove(path).some(isGone)
    return {
      ...{ path, kind },
      ...(before !== undefined && { before: { isFolder: true, mode: before } }),
      ...(after !== undefined && { after: { isFolder: true, mode: after } }),
      ...(isSide && { isSide }),
    }
  })
}

function modeOf(entry: Entry | null): number | undefined {
  return entry && 'folder' in entry ? entry.folder : undefined
}
