import type { Dirent } from 'node:fs'
import { entriesIn, isFile } from '../../../base/files/fileEntry'
import { takeTurns } from '../../../base/processes/takeTurns'
import { BUILD_FOLDERS, isGenerated, NEVER_KEPT } from '../../folders/skippedFolders'
import { reachedIn, type UserReach } from '../userReach'

const MOST_FILES = 500_000
const FRESH_MS = 1000
/** A folder that takes long is read less often. */
const SHARE_OF_TIME = 10
const order = new Intl.Collator()

/** The files of a folder that someone may want to open, in the tree's order: relative paths with "/" between their parts. */
export class FolderFiles {
  paths: string[] = []
  /** Ends when the folder has been read to its end. */
  reading: Promise<void> | undefined
  private freshUntil = 0

  constructor(
    private readonly folder: string,
    private readonly reach: UserReach,
  ) {}

  /** Reads the folder anew if some time has gone by. Until that is done, `paths` are those of before. */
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
    if (isFirst) this.paths = found // what is known so far is better than nothing
    /** From the last: folders to look into, and files whose turn comes when those before them are done. */
    const waiting: (string | string[])[] = ['']
    const letOthers = takeTurns() // such as questions for names
    for (let next = waiting.pop(); next !== undefined && found.length < MOST_FILES; next = waiting.pop()) {
      if (typeof next === 'string') this.list(next, waiting)
      else for (const path of next) found.push(path)
      await letOthers()
    }
    this.paths = found
  }

  /** Packages and caches come after all others. */
  private list(place: string, waiting: (string | string[])[]): void {
    const isReached = reachedIn(place, this.reach)
    const isWanted = (name: string) => isReached(name) || isOffered(name)
    const entries = entriesIn(`${this.folder}/${place}`).filter(({ name }) => isWanted(name))
    const named = (wanted: Dirent[]) => wanted.map(({ name }) => place + name).sort(order.compare)
    const folders = named(entries.filter((entry) => entry.isDirectory()))
    const files = named(
      entries.filter(
        (entry) =>
          entry.isFile() || (entry.isSymbolicLink() && isFile(`${this.folder}/${place}${entry.name}`)),
      ),
    )
    const isLast = (folder: string) => NEVER_KEPT.has(folder.slice(place.length, -1))
    const next = folders.reverse().map((folder) => `${folder}/`)
    waiting.unshift(...next.filter(isLast))
    waiting.push(files, ...next.filter((folder) => !isLast(folder)))
  }
}

/** Whoever types the name of `.env` or `.github` means them, also while the tree leaves them out. */
const isOffered = (name: string): boolean =>
  name.startsWith('.') && !isGenerated(name) && !NEVER_KEPT.has(name) && !BUILD_FOLDERS.has(name)
