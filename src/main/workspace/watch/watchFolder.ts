import { watch } from 'node:fs'
import { basename, join, relative, sep } from 'node:path'
import type { FileChange } from '../../../shared/hostApi/workspace'
import type { Unsubscribe } from '../../../shared/result'
import { isSubPath } from '../../base/files/paths'
import { isGenerated } from '../folders/skippedFolders'
import { FolderWatchers } from './FolderWatchers'

type Change = Pick<FileChange, 'event' | 'filename'>

/** A change of the same file within this time is told once. */
const gatherMs = 100
/** More at once would hold up what else the page is told. */
const mostTogether = 1000
/** The history of changes grows with every write, and is nothing to look at. */
const backups = join('.rezazevar', 'backups')

interface WatchOptions {
  onChanges: (changes: Change[]) => void
  /** The folder has gone: nothing more will come. */
  onEnd: () => void
  /** Also what tools write. */
  everything?: boolean
}

/**
 * Tells of changes below a folder, but not of those in generated folders and backups; of git's own only what a new
 * state of the project shows in. Throws when the folder can't be watched.
 */
export function watchFolder(folder: string, { onChanges, onEnd, everything }: WatchOptions): Unsubscribe {
  const waiting = new Map<string, Change>()
  let timer: NodeJS.Timeout | undefined
  const tell = () => {
    timer = undefined
    const changes = [...waiting.values()]
    waiting.clear()
    for (let from = 0; from < changes.length; from += mostTogether)
      onChanges(changes.slice(from, from + mostTogether))
  }
  const gather = (event: Change['event'], filename: string) => {
    if (!everything && !isTold(filename)) return
    // A file that is made is also written to.
    if (event === 'rename' || !waiting.has(filename)) waiting.set(filename, { event, filename })
    timer ??= setTimeout(tell, gatherMs)
  }
  const enters = everything ? () => true : mayEnter
  const stop =
    process.platform === 'linux'
      ? new FolderWatchers(folder, { onChange: gather, onEnd, enters }).start()
      : watchWhole(folder, { gather, onEnd })
  return () => {
    clearTimeout(timer)
    stop()
  }
}

/** Whether a watched folder tells of changes of this file. */
export const tellsOf = (folder: string, path: string): boolean =>
  isSubPath(folder, path) && isTold(relative(folder, path))

interface Watching {
  gather: (event: Change['event'], filename: string) => void
  onEnd: () => void
}

function watchWhole(folder: string, { gather, onEnd }: Watching): Unsubscribe {
  const watcher = watch(folder, { recursive: true }, (event, name) => name && gather(event, name))
  watcher.on('error', () => {
    watcher.close()
    onEnd()
  })
  return () => watcher.close()
}

function mayEnter(folder: string, name: string): boolean {
  if (join(basename(folder), name) === backups) return false
  return basename(folder) !== '.git' && (name === '.git' || !isGenerated(name))
}

function isTold(filename: string): boolean {
  if (filename.startsWith(backups)) return false
  const names = filename.split(sep)
  const generated = names.findIndex(isGenerated)
  if (generated < 0) return true
  return names[generated] === '.git' && ['', 'HEAD', 'index'].includes(names.slice(generated + 1).join(sep))
}
