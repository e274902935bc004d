import { existsSync } from 'node:fs'
import { cp, lstat, mkdir, mkdtemp, readdir, rm, symlink, writeFile } from 'node:fs/promises'
import { basename, dirname, join, relative } from 'node:path'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import { entryAt } from '../../../base/files/fileEntry'
import { isNamedInside, realPathOf } from '../../../base/files/paths'
import { privateTempFolder } from '../../../base/files/privateTempFolder'
import { packagesRootOf } from '../../../tools/commands/packageManager'
import { readManifest } from '../../../tools/commands/projectFiles'
import { NEVER_KEPT } from '../../../workspace/folders/skippedFolders'
import { getBackupService } from '../../../workspace/history/FileBackupService'

interface Project {
  folder: string
  records: readonly ToolExecutionRecord[]
  taskId: string
}

const mostFiles = 20_000
const mostBytes = 200_000_000

/**
 * Hands out a copy of a project as it was before the task, and answers what is found out there. Nothing where there
 * was no project yet, or where a copy would still reach what the task has changed.
 */
export async function inProjectBefore<Answer>(
  project: Project,
  look: (copy: string) => Promise<Answer>,
): Promise<Answer | undefined> {
  const { folder } = project
  const manifest = join(folder, 'package.json')
  const { name, workspaces } = readManifest(folder)
  const isLinked =
    typeof name === 'string' &&
    name !== '' &&
    realPathOf(join(folder, 'node_modules', name)) === realPathOf(folder)
  if (!existsSync(manifest) || isLinked || workspaces || packagesRootOf(folder) !== folder) return undefined
  const before = await textsBefore(project)
  if (!before || before.get(manifest) === null) return undefined
  const copies = privateTempFolder('before')
  await removeForgotten(copies)
  const top = await mkdtemp(join(copies, 'run-'))
  try {
    const copy = join(top, basename(folder))
    if (!(await copyProject(folder, copy))) return undefined
    for (const [path, text] of before) await putText(join(copy, relative(folder, path)), text)
    return await look(copy)
  } finally {
    await rm(top, { recursive: true, force: true })
  }
}

/** Copies whose program was killed; no check takes an hour. */
async function removeForgotten(copies: string): Promise<void> {
  for (const name of await readdir(copies)) {
    const copy = join(copies, name)
    if ((entryAt(copy)?.mtimeMs ?? Infinity) < Date.now() - 3_600_000)
      await rm(copy, { recursive: true, force: true })
  }
}

/** What the files that the task has changed held before it: null where there was none. */
async function textsBefore({ folder, records, taskId }: Project) {
  const texts = new Map<string, string | null>()
  for (const { changedFiles = [], beforeContent } of records)
    for (const path of changedFiles) {
      if (texts.has(path) || !isNamedInside(folder, path)) continue
      const isTold = beforeContent !== undefined && changedFiles.length === 1
      const text = isTold ? beforeContent : (await getBackupService().getTaskDiff(path, taskId))?.original
      if (text === undefined) return undefined
      texts.set(path, text === '' ? null : text)
    }
  return texts
}

/** Packages are only linked: they are many, and no part of the project. Answers whether it was small enough. */
async function copyProject(folder: string, copy: string): Promise<boolean> {
  let files = 0
  let bytes = 0
  const filter = async (path: string) => {
    if (NEVER_KEPT.has(basename(path)) && path !== folder) return false
    const found = await lstat(path)
    bytes += found.size
    if (++files > mostFiles || bytes > mostBytes) return false
    return found.isFile() || found.isDirectory() || found.isSymbolicLink()
  }
  await cp(folder, copy, { recursive: true, verbatimSymlinks: true, filter })
  const packages = join(folder, 'node_modules')
  if (existsSync(packages)) await symlink(packages, join(copy, 'node_modules'), 'junction')
  return files <= mostFiles && bytes <= mostBytes
}

async function putText(file: string, text: string | null): Promise<void> {
  if (text === null) return rm(file, { force: true })
  await mkdir(dirname(file), { recursive: true })
  await writeFile(file, text)
}
