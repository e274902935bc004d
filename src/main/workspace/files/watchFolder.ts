import { existsSync, watch, type FSWatcher } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { basename, join, relative, sep } from 'node:path'
import type { FileChange } from '../../../shared/hostApi/workspace'
import type { Unsubscribe } from '../../../shared/result'
import { isGenerated } from '../folders/skippedFolders'

type Change = Pick<FileChange, 'event' | 'filename'>

/** A change of the same file within this time is told once. */
const gatherMs = 100
/** A project of 50,000 files has more than 5000; each costs half a kilobyte. */
const mostFolders = 20_000
/** The history of changes grows with every write, and is nothing to look at. */
const backups = join('.rezazevar', 'backups')

interface WatchOptions {
  onChange: (change: Change) => void
  /** The folder has gone: nothing more will come. */
  onEnd: () => void
  /** Also what tools write. */
  everything?: boolean
}

/**
 * Tells of changes below a folder, but not of those in generated folders and backups; of git's own only what a new
 * state of the project shows in. Throws when the folder can't be watched.
 */
export function watchFolder(folder: string, { onChange, onEnd, everything }: WatchOptions): Unsubscribe {
  const waiting = new Map<string, Change>()
  let timer: NodeJS.Timeout | undefined
  const tell = () => {
    timer = undefined
    const changes = [...waiting.values()]
    waiting.clear()
    changes.forEach(onChange)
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
      ? watchEachFolder(folder, { gather, onEnd, enters })
      : watchWhole(folder, { gather, onEnd })
  return () => {
    clearTimeout(timer)
    stop()
  }
}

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

interface WatchingEach extends Watching {
  enters: typeof mayEnter
}

/** Linux watches single folders only. */
function watchEachFolder(root: string, { gather, onEnd, enters }: WatchingEach): Unsubscribe {
  const watchers = new Map<string, FSWatcher>()

  const enter = (folder: string) => {
    const watcher = watch(folder, (event, name) => {
      if (!name) return
      // So a folder tells of its own end.
      if (name === basename(folder) && !existsSync(folder)) return folder === root ? end() : leave(folder)
      const path = join(folder, name)
      gather(event, relative(root, path))
      if (event === 'rename' && enters(folder, name)) void enterAnew(path)
    })
    watcher.on('error', () => (folder === root ? end() : leave(folder)))
    watchers.set(folder, watcher)
  }
  const leave = (folder: string) => {
    for (const [path, watcher] of watchers) {
      if (path !== folder && !path.startsWith(folder + sep)) continue
      watcher.close()
      watchers.delete(path)
    }
  }
  const end = () => {
    if (!watchers.has(root)) return
    leave(root)
    onEnd()
  }
  const enterBelow = async (folder: string): Promise<void> => {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const path = join(folder, entry.name)
      if (!entry.isDirectory() || !enters(folder, entry.name) || watchers.has(path)) continue
      if (!watchers.has(root) || watchers.size >= mostFolders) return
      enter(path)
      await enterBelow(path).catch(() => {}) // gone meanwhile, or not readable
    }
  }
  const enterAnew = async (path: string): Promise<void> => {
    leave(path) // it may be another folder of the same name
    try {
      if (!(await stat(path)).isDirectory() || watchers.has(path) || !watchers.has(root)) return
      enter(path)
      await enterBelow(path)
    } catch {
      // It was removed, or the system allows no more watches.
    }
  }

  enter(root)
  enterBelow(root).catch(() => {}) // what is watched so far stays watched
  return () => leave(root)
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
