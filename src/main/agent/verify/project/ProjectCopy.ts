import { existsSync } from 'node:fs'
import {
  copyFile,
  cp,
  lstat,
  mkdir,
  mkdtemp,
  readdir,
  readlink,
  rm,
  statfs,
  symlink,
  writeFile,
} from 'node:fs/promises'
import { basename, dirname, isAbsolute, join, relative, resolve } from 'node:path'
import { entryAt, ignoreMissing, isFolder } from '../../../base/files/fileEntry'
import { isNamedInside, isSubPath, realPathOf } from '../../../base/files/paths'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { literalPattern } from '../../../base/text/literalPattern'
import { runProgram, startProgram } from '../../../base/processes/childProcess'
import { inParallel } from '../../../../shared/inParallel'
import { homeFolder } from '../../../base/program/appFolders'
import { packagesRootOf } from '../../../tools/commands/packageManager'
import { runGit } from '../../../workspace/runGit'

/** Folders that can be regenerated, are very large, or don't work in another place. `.git` is cloned instead. */
const skippedFolders = new Set(
  '.git .hg .svn .rezazevar .venv venv .tox .next .cache .turbo .parcel-cache .gradle target'.split(' '),
)
const isWindows = process.platform === 'win32'

/** Earlier file contents by path: null if the file didn't exist, undefined if the content is unknown. */
type Texts = ReadonlyMap<string, string | null | undefined>

/**
 * A temporary copy of a project with its packages, in which the project's own tools run. They can't change the
 * original, and a server that watches the original isn't affected.
 */
export class ProjectCopy {
  private constructor(
    private readonly top: string,
    private readonly root: string,
    /** The copy of `root`. */
    readonly folder: string,
  ) {}

  /** Creates a copy. `texts` replaces the contents of some files. With `files`, only these are copied. */
  static async make(
    folder: string,
    { texts = new Map(), files }: { texts?: Texts; files?: string[] } = {},
  ): Promise<ProjectCopy> {
    const root = await rootOf(realPathOf(folder))
    const copies = realPathOf(privateTempFolder('checks'))
    await removeStaleCopies(copies)
    const top = await mkdtemp(join(copies, 'run-'))
    const copy = new ProjectCopy(top, root, join(top, basename(root)))
    try {
      if (files) await copy.copyFiles(files)
      else await copy.copyProject()
      for (const [path, text] of texts)
        if (text !== undefined && (!files || files.includes(path))) await copy.replaceFile(path, text)
      return copy
    } catch (error) {
      copy.remove()
      throw error
    }
  }

  /** Returns the path in the copy that corresponds to a path of the project. */
  inCopy(path: string): string {
    const own = realPathOf(path)
    return isNamedInside(this.root, own) ? join(this.folder, relative(this.root, own)) : path
  }

  /**
   * Replaces paths of the copy in a tool's output by those of the project. They can also be those of an earlier copy,
   * which the compiler has kept in its state.
   */
  toOriginal(text: string): string {
    const [copies, name] = [dirname(this.top), basename(this.root)].map(literalPattern)
    // On Windows, some tools write paths with slashes.
    const anySlash = copies!.replaceAll(/\\\\|\//g, String.raw`[\\/]`)
    const copy = new RegExp(String.raw`${anySlash}[\\/]run-\w+[\\/]${name}(?!\w)`, 'g')
    return text.replace(copy, (found) => (found.includes('\\') ? this.root : this.root.replaceAll('\\', '/')))
  }

  /** Deletes the copy in the background, because a project may have tens of thousands of files. */
  remove(): void {
    if (isWindows)
      void rm(this.top, { recursive: true, force: true }).catch(() => {}) // `removeStaleCopies` will delete it later
    else
      startProgram('rm', ['-rf', this.top], { outlivesProgram: true, stdio: 'ignore' }).on('error', () => {})
  }

  private async copyFiles(files: string[]): Promise<void> {
    for (const file of files) {
      const target = this.inCopy(file)
      await mkdir(dirname(target), { recursive: true })
      await copyFile(file, target).catch(ignoreMissing)
    }
  }

  private async copyProject(): Promise<void> {
    const { root, folder } = this
    const hasHistory = existsSync(join(root, '.git')) && (await cloneHistory(root, folder))
    if (!hasHistory) await mkdir(folder, { recursive: true })
    await checkFreeSpace(await pathsIn(root, ''), folder)
    await inParallel(await partsOf(root, folder), parallelParts, (part) =>
      isWindows ? this.copyPartOnWindows(part) : copyPart(part),
    )
    if (!isWindows) await this.rewriteLinks(join(folder, 'node_modules'))
  }

  /**
   * Copies without `cp`. Ordinary users may not create links on Windows, so a link to a folder becomes a junction, and
   * a link to a file becomes the file itself. Files that can't be read or were deleted meanwhile are left out.
   */
  private async copyPartOnWindows({ paths, into }: Part): Promise<void> {
    const filter = async (from: string, to: string) => {
      const isLink = (await lstat(from).catch(() => undefined))?.isSymbolicLink()
      if (isFolder(from) && !isLink) return true
      if (isFolder(from)) await symlink(this.inCopy(from), to, 'junction')
      else
        await copyFile(from, to).catch((error: NodeJS.ErrnoException) => {
          if (error.code === 'ENOSPC') throw new Error('磁盘空间不足', { cause: error })
        })
      return false
    }
    for (const path of paths) await cp(path, join(into, basename(path)), { recursive: true, filter })
  }

  /**
   * Rewrites links in `node_modules`: those to packages of the project lead into the copy, all others to their original
   * targets.
   */
  private async rewriteLinks(modules: string): Promise<void> {
    for (const entry of await readdir(modules, { withFileTypes: true }).catch(() => [])) {
      const path = join(modules, entry.name)
      if (entry.name.startsWith('@') && entry.isDirectory()) await this.rewriteLinks(path)
      if (!entry.isSymbolicLink()) continue
      const link = await readlink(path)
      const original = join(this.root, relative(this.folder, path))
      const target = resolve(dirname(original), link)
      if (isNamedInside(this.root, target) !== isAbsolute(link)) continue
      await rm(path)
      await symlink(this.inCopy(target), path, 'junction')
    }
  }

  private async replaceFile(path: string, text: string | null): Promise<void> {
    const file = this.inCopy(path)
    if (!isNamedInside(this.folder, file)) return
    await rm(file, { force: true })
    if (text === null) return
    await mkdir(dirname(file), { recursive: true })
    await writeFile(file, text)
  }
}

/**
 * Returns the folder to copy: the project's repository, or else its monorepo root, because a project may use files
 * beside its own folder.
 */
async function rootOf(folder: string): Promise<string> {
  const packages = packagesRootOf(folder)
  const top = await runGit(['rev-parse', '--show-toplevel'], { folder }).catch(() => '')
  const repository = top ? realPathOf(top.trim()) : packages
  const isAround = isSubPath(repository, packages) && !isSubPath(repository, homeFolder())
  return isAround ? repository : packages
}

/**
 * Clones the git history, because builds and tests may call git. The clone shares the objects of the original, but it
 * has no remote, so that nothing can be pushed there.
 */
async function cloneHistory(root: string, copy: string): Promise<boolean> {
  try {
    await runGit(['clone', '--quiet', '--shared', '--no-checkout', root, copy])
    await runGit(['remote', 'remove', 'origin'], { folder: copy })
    await runGit(['read-tree', 'HEAD'], { folder: copy }).catch(() => '') // fails in a repository without commits
    return true
  } catch {
    return false
  }
}

const maxProjectBytes = 10_000_000_000
const sizeTimeoutMs = 20_000

/** Throws if the copy would use more than half of the free disk space. */
async function checkFreeSpace(paths: string[], target: string): Promise<void> {
  if (isWindows || paths.length === 0) return
  const { stdout, ended } = await runProgram('du', ['-skc', '--', ...paths.slice(0, maxPaths)], {
    timeoutMs: sizeTimeoutMs,
  })
  if (ended === 'timeout') throw new Error('项目太大，没有复制')
  const bytes = 1024 * Number(/^\d+(?=\s+total\s*$)/m.exec(stdout)?.[0] ?? 0)
  const { bavail, bsize } = await statfs(target)
  if (bytes > Math.min(maxProjectBytes, (bavail * bsize) / 2)) throw new Error('项目太大，磁盘放不下它的副本')
}

const maxPaths = 500

interface Part {
  paths: string[]
  /** The target folder. */
  into: string
}

/** Most files of a project are in these folders, so their entries are copied in parallel. */
const packageFolders = ['node_modules', join('node_modules', '.pnpm')]
const pathsPerPart = 40
const parallelParts = 4

async function pathsIn(root: string, folder: string): Promise<string[]> {
  const isLeftOut = (name: string) => (folder ? name === '.cache' : skippedFolders.has(name))
  const names = await readdir(join(root, folder))
  return names.filter((name) => !isLeftOut(name)).map((name) => join(root, folder, name))
}

async function partsOf(root: string, copy: string): Promise<Part[]> {
  const folders = ['', ...packageFolders.filter((name) => isFolder(join(root, name)))]
  const split = new Set(folders.map((name) => join(root, name)))
  const parts: Part[] = []
  for (const folder of folders) {
    const into = join(copy, folder)
    await mkdir(into, { recursive: true })
    const paths = (await pathsIn(root, folder)).filter((path) => !split.has(path))
    for (let at = 0; at < paths.length; at += pathsPerPart)
      parts.push({ paths: paths.slice(at, at + pathsPerPart), into })
  }
  return parts
}

/** Copies with the system's `cp`, which can share disk blocks between original and copy. */
async function copyPart({ paths, into }: Part): Promise<void> {
  const copy = (...flags: string[]) => runProgram('cp', [...flags, '--', ...paths, into])
  const isMac = process.platform === 'darwin'
  const first = await (isMac ? copy('-cRp') : copy('-a', '--reflink=auto'))
  const { exitCode, stderr } = /unrecognized option/.test(first.stderr) ? await copy('-a') : first
  // Ignore files that can't be read or were deleted meanwhile. A full disk is an error, because the copy is incomplete.
  if (exitCode !== 0 && /No space|quota/i.test(stderr)) throw new Error('磁盘空间不足')
}

/** Deletes copies older than an hour, which a killed program has left. */
async function removeStaleCopies(copies: string): Promise<void> {
  for (const name of await readdir(copies)) {
    if (!/^run-\w+$/.test(name)) continue // a command could have put a link to another folder there
    const copy = join(copies, name)
    if ((entryAt(copy)?.mtimeMs ?? Infinity) < Date.now() - 3_600_000)
      await rm(copy, { recursive: true, force: true })
  }
}
