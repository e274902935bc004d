import { watch } from 'node:fs'
import { basename, join, relative, sep } from 'node:path'
import type { FileChange } from '../../../shared/hostApi/workspace'
import type { Unsubscribe } from '../../../shared/result'
import { isSubPath, realPathOf } from '../../base/files/paths'
import { isGenerated } from '../folders/skippedFolders'
import { FolderWatchers } from './FolderWatchers'

type Change = Pick<FileChange, 'event' | 'filename'>

/** Changes of the same file within this time are reported once. */
const collectMs = 100
/** Larger events would delay other events for the page. */
const mostPerEvent = 1000
/** Written with every change by earlier program versions, and of no interest to users. */
const backups = join('.rezazevar', 'backups')

interface WatchOptions {
  onChanges: (changes: Change[]) => void
  /** Called when the folder was deleted. No further changes are reported. */
  onEnd: () => void
  /** Whether to report generated files too. */
  withGenerated?: boolean
}

/**
 * Reports changes below a folder, except in generated folders and backups. Of git's own files, only those are
 * reported that show a new state of the repository. Throws if the folder can't be watched.
 */
export function watchFolder(folder: string, { onChanges, onEnd, withGenerated }: WatchOptions): Unsubscribe {
  const waiting = new Map<string, Change>()
  let timer: NodeJS.Timeout | undefined
  const report = () => {
    timer = undefined
    const changes = [...waiting.values()]
    waiting.clear()
    for (let from = 0; from < changes.length; from += mostPerEvent)
      onChanges(changes.slice(from, from + mostPerEvent))
  }
  const collect = (event: Change['event'], filename: string) => {
    if (!withGenerated && !isReported(filename)) return
    // A new file also reports a write: keep the event of its creation.
    if (event === 'rename' || !waiting.has(filename)) waiting.set(filename, { event, filename })
    timer ??= setTimeout(report, collectMs)
  }
  const includes = withGenerated ? () => true : isWatched
  const stop =
    process.platform === 'linux'
      ? new FolderWatchers(folder, { onChange: collect, onEnd, includes }).start()
      : watchWhole(folder, { collect, onEnd })
  return () => {
    clearTimeout(timer)
    stop()
  }
}

/** Whether `watchFolder` reports changes of this file. */
export const reportsChangesOf = (folder: string, path: string): boolean =>
  isSubPath(folder, path) && isReported(relative(folder, path))

interface Watching {
  collect: (event: Change['event'], filename: string) => void
  onEnd: () => void
}

function watchWhole(folder: string, { collect, onEnd }: Watching): Unsubscribe {
  // On Windows, Node would crash at the first change if the path contained a short name such as ADMINI~1.
  const watcher = watch(
    realPathOf(folder),
    { recursive: true },
    (event, name) => name && collect(event, name),
  )
  watcher.on('error', () => {
    watcher.close()
    onEnd()
  })
  return () => watcher.close()
}

function isWatched(folder: string, name: string): boolean {
  if (join(basename(folder), name) === backups) return false
  return basename(folder) !== '.git' && (name === '.git' || !isGenerated(name))
}

function isReported(filename: string): boolean {
  if (filename.startsWith(backups)) return false
  const names = filename.split(sep)
  const generated = names.findIndex(isGenerated)
  if (generated < 0) return true
  return names[generated] === '.git' && ['', 'HEAD', 'index'].includes(names.slice(generated + 1).join(sep))
}
