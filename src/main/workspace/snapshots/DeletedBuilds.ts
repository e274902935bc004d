import { randomBytes } from 'node:crypto'
import {
  constants,
  copyFileSync,
  linkSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readlinkSync,
  rmSync,
  rmdirSync,
  symlinkSync,
} from 'node:fs'
import { basename, dirname, join, relative, sep } from 'node:path'
import { entryAt } from '../../base/files/fileEntry'
import { entryPathOf, isNamedInside, realPathOf } from '../../base/files/paths'
import { globMatcher } from '../../base/text/glob'
import { bytesIn, bytesOf, pathOf } from './bytePaths'
import { copiesIn } from './CopyStore'
import { isInLeftOut, mayHoldOwnFiles } from './leftOut'
import type { Change, KeptBuild } from './snapshot'
import { walkFolder } from './walkFolder'

const maxFiles = 50_000

/**
 * Keeps the build results that a command deletes, because users also put files of their own into such folders. Snapshots
 * leave them out. Each file is kept by a hard link, so that this takes no time and no space.
 */
export class DeletedBuilds {
  constructor(
    private readonly store: string,
    private readonly ownData: string,
  ) {}

  /**
   * Keeps the build results at and below these paths, which may contain "**". Also returns messages for the user about
   * those that can't be kept.
   */
  keep(folders: readonly string[], deleted: readonly string[]): { builds: KeptBuild[]; problems: string[] } {
    const found = new Map<string, Test[]>()
    for (const { path, isDeleted } of deleted.map(readDeleted))
      for (const folder of folders) {
        if (!isNamedInside(folder, path) || (path === folder && isDeleted === isAny)) continue
        for (const build of buildsAt(folder, path, this.ownData))
          found.set(build, [...(found.get(build) ?? []), isDeleted])
      }
    const problems: string[] = []
    const builds = [...found].flatMap(([path, tests]) => {
      const place = join(this.store, 'replaced', randomBytes(8).toString('hex'), basename(path))
      try {
        mkdirSync(dirname(place), { recursive: true, mode: 0o700 })
        const left = { files: maxFiles }
        link(path, place, left, (entry) => tests.some((isDeleted) => isDeleted(entry)))
        if (left.files < maxFiles) return { path, copy: relative(copiesIn(this.store), place) }
      } catch {
        // There are too many files, or the disk is full.
        problems.push(`“${basename(path)}”的内容太多或磁盘空间不足，没有留下副本，删除后不能撤销`)
      }
      rmSync(dirname(place), { recursive: true, force: true })
      return []
    })
    return { builds, problems }
  }

  /** Returns what has really been deleted. All else is no longer kept. */
  changesOf(kept: readonly KeptBuild[]): Change[] {
    return kept.flatMap(({ path, copy }): Change[] => {
      const place = join(copiesIn(this.store), copy)
      const before = entryAt(place)
      if (!before || !keepMissing(place, path)) {
        rmSync(dirname(place), { recursive: true, force: true })
        return []
      }
      const { size, mtimeMs: modified, ctimeMs: changed, ino: inode } = before
      const mode = before.mode & 0o7777
      if (!before.isDirectory())
        return [{ path, kind: 'deleted', before: { copy, size, modified, changed, inode, mode } }]
      const now = entryAt(path)
      const folder = { isFolder: true, mode } as const
      const held = { ...folder, copy, size: sizeOf(place) }
      return [
        now
          ? { path, kind: 'modified', before: held, after: { ...folder, mode: now.mode & 0o7777 } }
          : { path, kind: 'deleted', before: held },
      ]
    })
  }
}

type Test = (path: string) => boolean
const isAny: Test = () => true

/** Returns the folder in which something is deleted, and a test for it. */
function readDeleted(entry: string): { path: string; isDeleted: Test } {
  if (!entry.includes('**')) return { path: entryPathOf(entry), isDeleted: isAny }
  const start = entry.lastIndexOf(sep, entry.search(/[*?]/))
  const path = realPathOf(entry.slice(0, start) || sep)
  // The matcher has no character classes. Keeping too much does no harm.
  const pattern = entry.slice(start + 1).replace(/\[[^\]]*\]/g, '*')
  const isMatch = globMatcher(pattern)
  return { path, isDeleted: (file) => isMatch(relative(path, file).split(sep).join('/')) }
}

/** Returns the outermost files and folders at and below a path that are build results. */
function buildsAt(folder: string, start: string, ownData: string): string[] {
  const root = bytesOf(folder)
  const below = bytesIn(folder, start)
  const found = isInLeftOut(root, below) ? [below] : []
  walkFolder({
    folder: root,
    starts: found.length > 0 ? [] : [below],
    ownData,
    onFile: () => true,
    onFolder: () => {},
    wasEntered: () => false,
    onClosed: (path, isRefused) => void (!isRefused && mayHoldOwnFiles(root, path) && found.push(path)),
  })
  return found.map((path) => String(pathOf(join(root, path)))).filter((path) => entryAt(path))
}

function sizeOf(path: string): number {
  const found = lstatSync(path)
  if (!found.isDirectory()) return found.size
  return readdirSync(path).reduce((sum, name) => sum + sizeOf(join(path, name)), 0)
}

/** Links a file, or those in a folder that will be deleted by themselves or with a folder. */
function link(from: string, to: string, left: { files: number }, isDeleted: Test): void {
  const found = lstatSync(from)
  const isWhole = isDeleted(from)
  if (found.isDirectory()) {
    mkdirSync(to, { mode: (found.mode & 0o7777) | 0o700 })
    for (const name of readdirSync(from))
      link(join(from, name), join(to, name), left, isWhole ? isAny : isDeleted)
    return
  }
  if (!isWhole) return
  if (left.files-- <= 0) throw new Error('too many files')
  if (found.isSymbolicLink()) symlinkSync(readlinkSync(from), to)
  else if (found.isFile()) linkOrCopy(from, to)
}

function linkOrCopy(from: string, to: string): void {
  try {
    linkSync(from, to)
  } catch {
    copyFileSync(from, to, constants.COPYFILE_FICLONE) // on another disk
  }
}

/** Removes what still exists at its original path. Returns whether anything is left. */
function keepMissing(kept: string, original: string): boolean {
  const there = entryAt(original)
  if (!there) return true
  if (!lstatSync(kept).isDirectory()) {
    rmSync(kept)
    return false
  }
  const names = readdirSync(kept).filter((name) => keepMissing(join(kept, name), join(original, name)))
  if (names.length === 0) rmdirSync(kept)
  return names.length > 0
}
