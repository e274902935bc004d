import type { Dirent } from 'node:fs'
import { entriesIn, isFile } from '../../../base/files/fileEntry'
import { yieldRegularly } from '../../../base/processes/yieldRegularly'
import { BUILD_FOLDERS, isGenerated, PACKAGES_AND_CACHES } from '../../folders/skippedFolders'
import { includedIn, type SearchScope } from '../searchScope'

const MOST_FILES = 500_000
const FRESH_MS = 1000
/** A list stays fresh for this many times the time it took to read, so that slow folders are read less often. */
const SHARE_OF_TIME = 10
const order = new Intl.Collator()

/** The files of a folder that a user may open, in the order of the file tree: relative paths with "/" as separator. */
export class FolderFiles {
  paths: string[] = []
  /** Resolves when the folder has been read completely; undefined if it isn't being read. */
  reading: Promise<void> | undefined
  private freshUntil = 0

  constructor(
    private readonly folder: string,
    private readonly scope: SearchScope,
  ) {}

  /** Reads the folder again unless the list is fresh. Until that is done, `paths` keeps the former list. */
  refresh(): void {
    const began = Date.now()
    if (this.reading || began < this.freshUntil) return
    this.reading = this.read().then(() => {
      const now = Date.now()
      this.freshUntil = now + Math.max(FRESH_MS, SHARE_OF_TIME * (now - began))
      this.reading = undefined
    })
  }

  private async read(): Promise<void> {
    const isFirst = this.paths.length === 0
    const found: string[] = []
    if (isFirst) this.paths = found // a partial list is better than none
    /** A stack of folders to read and of sorted files to add. The last entry is next. */
    const waiting: (string | string[])[] = ['']
    const yieldToMessages = yieldRegularly() // so that the worker can process messages meanwhile
    for (let next = waiting.pop(); next !== undefined && found.length < MOST_FILES; next = waiting.pop()) {
      if (typeof next === 'string') this.list(next, waiting)
      else for (const path of next) found.push(path)
      await yieldToMessages()
    }
    this.paths = found
  }

  /** Adds the entries of a folder to `waiting`. Packages and caches are put at the end. */
  private list(place: string, waiting: (string | string[])[]): void {
    const isReached = includedIn(place, this.scope)
    const isWanted = (name: string) => isReached(name) || isFoundByName(name)
    const entries = entriesIn(`${this.folder}/${place}`).filter(({ name }) => isWanted(name))
    const named = (wanted: Dirent[]) => wanted.map(({ name }) => place + name).sort(order.compare)
    const folders = named(entries.filter((entry) => entry.isDirectory()))
    const files = named(
      entries.filter(
        (entry) =>
          entry.isFile() || (entry.isSymbolicLink() && isFile(`${this.folder}/${place}${entry.name}`)),
      ),
    )
    const isLast = (folder: string) => PACKAGES_AND_CACHES.has(folder.slice(place.length, -1))
    const next = folders.reverse().map((folder) => `${folder}/`)
    waiting.unshift(...next.filter(isLast))
    waiting.push(files, ...next.filter((folder) => !isLast(folder)))
  }
}

/** Whether a hidden entry such as `.env` or `.github` is found by name, although the file tree doesn't show it. */
const isFoundByName = (name: string): boolean =>
  name.startsWith('.') && !isGenerated(name) && !PACKAGES_AND_CACHES.has(name) && !BUILD_FOLDERS.has(name)
