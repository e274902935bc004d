import { existsSync, watch, type FSWatcher } from 'node:fs'
import { readdir } from 'node:fs/promises'
import { basename, join, relative } from 'node:path'
import { isFolder } from '../../base/files/fileEntry'
import type { Unsubscribe } from '../../../shared/result'

/** A project of 50,000 files has more than 5000 folders. Each watch takes half a kilobyte. */
const mostFolders = 20_000

interface Watched {
  watcher: FSWatcher
  /** The watched subfolders by name. */
  inner: Map<string, Watched>
  isClosed: boolean
}

interface Options {
  /** Receives a path relative to the root. */
  onChange(event: 'rename' | 'change', path: string): void
  /** Called when the root was deleted. */
  onEnd(): void
  /** Whether to watch a subfolder too. */
  includes(folder: string, name: string): boolean
}

/** Watches a folder and its subfolders with one watcher each, because Linux can't watch recursively. */
export class FolderWatchers {
  private count = 0

  constructor(
    private readonly root: string,
    private readonly options: Options,
  ) {}

  /** Throws if the root can't be watched. */
  start(): Unsubscribe {
    const top = this.watchOne(this.root, () => {
      if (top.isClosed) return
      this.close(top)
      this.options.onEnd()
    })
    this.watchSubfolders(top, this.root).catch(() => {}) // the folders watched so far stay watched
    return () => {
      if (!top.isClosed) this.close(top)
    }
  }

  private watchOne(folder: string, onGone: () => void): Watched {
    const watcher = watch(folder, (event, name) => {
      if (!name) return
      // A deleted folder reports its own name.
      if (name === basename(folder) && !existsSync(folder)) return onGone()
      this.options.onChange(event, relative(this.root, join(folder, name)))
      if (event === 'rename' && this.options.includes(folder, name))
        this.watchNewFolder(watched, folder, name)
    })
    watcher.on('error', onGone)
    const watched: Watched = { watcher, inner: new Map(), isClosed: false }
    this.count++
    return watched
  }

  private close(watched: Watched): void {
    watched.isClosed = true
    watched.watcher.close()
    this.count--
    for (const inner of watched.inner.values()) this.close(inner)
  }

  private closeSubfolder({ inner }: Watched, name: string): void {
    const left = inner.get(name)
    inner.delete(name)
    if (left) this.close(left)
  }

  private async watchSubfolder(parent: Watched, folder: string, name: string): Promise<void> {
    const path = join(folder, name)
    const watched = this.watchOne(path, () => {
      if (parent.inner.get(name) === watched) this.closeSubfolder(parent, name)
    })
    parent.inner.set(name, watched)
    await this.watchSubfolders(watched, path)
  }

  private async watchSubfolders(watched: Watched, folder: string): Promise<void> {
    for (const entry of await readdir(folder, { withFileTypes: true })) {
      const { name } = entry
      if (!entry.isDirectory() || !this.options.includes(folder, name) || watched.inner.has(name)) continue
      if (watched.isClosed || this.count >= mostFolders) return
      await this.watchSubfolder(watched, folder, name).catch(() => {}) // deleted meanwhile, or not readable
    }
  }

  /**
   * Watches a new folder, which may have replaced another one of the same name. Returns quickly for the many new
   * files.
   */
  private watchNewFolder(parent: Watched, folder: string, name: string): void {
    this.closeSubfolder(parent, name)
    if (parent.isClosed || this.count >= mostFolders || !isFolder(join(folder, name))) return
    this.watchSubfolder(parent, folder, name).catch(() => {}) // deleted again, or the system allows no more watches
  }
}
