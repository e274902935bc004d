import { existsSync, watch, type FSWatcher } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, join, relative } from 'node:path'
import { isFolder } from '../../base/files/fileEntry'
import type { Unsubscribe } from '../../../shared/result'

/** A project of 50,000 files has more than 5000; each costs half a kilobyte. */
const mostFolders = 20_000

interface Watched {
  watcher: FSWatcher
  /** The folders in it, by their names. */
  inner: Map<string, Watched>
  isLeft: boolean
}

interface Options {
  /** Told a path relative to the root. */
  onChange(event: 'rename' | 'change', path: string): void
  /** The root has gone. */
  onEnd(): void
  /** Whether a folder in a folder is watched, too. */
  enters(folder: string, name: string): boolean
}

/** Watches a folder and those in it, each by itself: Linux knows no other way. */
export class FolderWatchers {
  private count = 0

  constructor(
    private readonly root: string,
    private readonly options: Options,
  ) {}

  /** Throws when the root can't be watched. */
  start(): Unsubscribe {
    const top = this.enter(this.root, () => {
      if (top.isLeft) return
      this.leave(top)
      this.options.onEnd()
    })
    this.enterBelow(top, this.root).catch(() => {}) // what is watched so far stays watched
    return () => {
      if (!top.isLeft) this.leave(top)
    }
  }

  private enter(folder: string, onGone: () => void): Watched {
    const watcher = watch(folder, (event, name) => {
      if (!name) return
      // So a folder tells of its own end.
      if (name === basename(folder) && !existsSync(folder)) return onGone()
      this.options.onChange(event, relative(this.root, join(folder, name)))
      if (event === 'rename' && this.options.enters(folder, name)) this.enterAnew(watched, folder, name)
    })
    watcher.on('error', onGone)
    const watched: Watched = { watcher, inner: new Map(), isLeft: false }
    this.count++
    return watched
  }

  private leave(watched: Watched): void {
    watched.isLeft = true
    watched.watcher.close()
    this.count--
    for (const inner of watched.inner.values()) this.leave(inner)
  }

  private leaveInner({ inner }: Watched, name: string): void {
    const left = inner.get(name)
    inner.delete(name)
    if (left) this.leave(left)
  }

  private async enterInner(parent: Watched, folder: string, name: string): Promise<void> {
    const path = join(folder, name)
    const watched = this.enter(path, () => {
      if (parent.inner.get(name) === watched) this.leaveInner(parent, name)
    })
    parent.inner.set(name, watched)
    await this.enterBelow(watched, path)
  }

  private async enterBelow(watched: Watched, folder: string): Promise<void> {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const { name } = entry
      if (!entry.isDirectory() || !this.options.enters(folder, name) || watched.inner.has(name)) continue
      if (watched.isLeft || this.count >= mostFolders) return
      await this.enterInner(watched, folder, name).catch(() => {}) // gone meanwhile, or not readable
    }
  }

  /** What came may be another folder of the same name; thousands may come at once, and most are files. */
  private enterAnew(parent: Watched, folder: string, name: string): void {
    this.leaveInner(parent, name)
    if (parent.isLeft || this.count >= mostFolders || !isFolder(join(folder, name))) return
    this.enterInner(parent, folder, name).catch(() => {}) // removed again, or the system allows no more watches
  }
}
