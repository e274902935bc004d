import { existsSync } from 'node:fs'
import { join, posix } from 'node:path'
import type {
  GitBranchSummary,
  GitFile,
  GitFileLogEntry,
  GitLogEntry,
  GitRemote,
  GitStatus,
  GitUnfinished,
} from '../../../shared/hostApi/git'
import { messageOf } from '../../../shared/result'
import { runGit } from '../../workspace/runGit'

/** Throws if git can't tell, because it isn't installed or the folder belongs to another user. */
export async function isRepository(folder: string): Promise<boolean> {
  try {
    await runGit(['rev-parse', '--git-dir'], { folder, env: { LC_ALL: 'C' } })
    return true
  } catch (error) {
    if (/not a git repository \(or any|cannot use bare repository/.test(messageOf(error))) return false
    throw error
  }
}

export async function readStatus(folder: string): Promise<GitStatus> {
  const place = await runGit(['rev-parse', '--show-prefix', '--absolute-git-dir'], { folder })
  const [prefix = '', gitFolder = ''] = place.split('\n')
  const current = await runGit(['branch', '--show-current'], { folder }) // also works before the first commit
  const printed = await runGit(['status', '--porcelain', '-u', '-z'], { folder })
  const files = filesOf(printed, prefix.slice(0, -1))
  return { current: current.trimEnd() || 'HEAD', files, unfinished: unfinishedIn(gitFolder) }
}

/** Files by which git marks an operation that isn't finished. */
const notes: [name: string, GitUnfinished][] = [
  ['rebase-merge', 'rebase'],
  ['rebase-apply', 'rebase'],
  ['MERGE_HEAD', 'merge'],
  ['CHERRY_PICK_HEAD', 'cherry-pick'],
  ['REVERT_HEAD', 'revert'],
]

const unfinishedIn = (gitFolder: string): GitUnfinished | undefined =>
  notes.find(([name]) => existsSync(join(gitFolder, name)))?.[1]

export const readUnfinished = async (folder: string): Promise<GitUnfinished | undefined> =>
  unfinishedIn((await runGit(['rev-parse', '--absolute-git-dir'], { folder })).slice(0, -1))

/** Returns the files with conflicts, relative to the root of the repository. */
export async function readConflicts(folder: string): Promise<string[]> {
  const entries = (await runGit(['ls-files', '--unmerged', '--full-name', '-z', ':/'], { folder })).split(
    '\0',
  )
  return [...new Set(entries.filter(Boolean).map((entry) => entry.slice(entry.indexOf('\t') + 1)))]
}

/**
 * Parses git's list. Its paths are relative to the root of the repository, and are made relative to the opened
 * folder.
 */
function filesOf(printed: string, prefix: string): GitFile[] {
  const fromFolder = (path: string) => posix.relative(`/${prefix}`, `/${path}`)
  const parts = printed.split('\0')
  const files: GitFile[] = []
  for (let at = 0; parts[at]; at++) {
    const entry = parts[at]!
    const [index = '', working_dir = ''] = entry
    const file = { path: fromFolder(entry.slice(3)), index, working_dir }
    const isMoved = /[RC]/.test(index + working_dir) // then the former name follows
    files.push(isMoved ? { ...file, from: fromFolder(parts[++at] ?? '') } : file)
  }
  return files
}

const logFields = ['%H', '%ai', '%an', '%ae', '%s']

export async function readLog(folder: string, count: number): Promise<GitLogEntry[]> {
  const format = `--format=${logFields.join('%x00')}`
  const printed = await runGit(['log', '-z', '--no-show-signature', `--max-count=${count}`, format], {
    folder,
  })
  const fields = printed.split('\0')
  return Array.from({ length: Math.floor(fields.length / logFields.length) }, (_, at) => {
    const [hash = '', date = '', author_name = '', author_email = '', message = ''] = fields.slice(
      at * logFields.length,
    )
    return { hash, date, author_name, author_email, message }
  })
}

const longestFileLog = 50

export async function readFileLog(folder: string, path: string): Promise<GitFileLogEntry[]> {
  const format = `--format=%x01${logFields.join('%x00')}`
  const options = ['--follow', '--name-status', '-z', '--no-show-signature', `--max-count=${longestFileLog}`]
  const printed = await runGit(['log', ...options, format], { folder, paths: [path] })
  return printed
    .split('\x01')
    .slice(1)
    .map((entry) => {
      const [hash = '', date = '', author_name = '', author_email = '', message = '', , ...names] =
        entry.split('\0')
      const [first = '', second] = names.filter(Boolean)
      const paths = second === undefined ? { path: first } : { path: second, from: first }
      return { hash, date, author_name, author_email, message, ...paths }
    })
}

/** Returns a file's texts before and after a commit. `path` and `from` are relative to the repository's root. */
export async function readFileChange(folder: string, hash: string, path: string, from = path) {
  const textOf = (commit: string, name: string) =>
    runGit(['cat-file', 'blob', `${commit}:${name}`], { folder }).catch(() => '')
  const [before, after] = await Promise.all([textOf(`${hash}^`, from), textOf(hash, path)])
  return { before, after }
}

/** Reads the branches. If no branch is checked out, git's own description is the current one. */
export async function readBranches(folder: string): Promise<GitBranchSummary> {
  const printed = await runGit(['branch', '--no-color', '--format=%(HEAD)%(refname:lstrip=2)'], { folder })
  const lines = printed.split('\n').filter(Boolean)
  const current = lines.find((line) => line.startsWith('*'))?.slice(1) ?? ''
  return { current, all: lines.map((line) => line.slice(1)) }
}

export async function countAhead(folder: string): Promise<number> {
  return Number(await runGit(['rev-list', '--count', '@{upstream}..HEAD'], { folder }))
}

/** Returns a diff without running the programs that a repository's settings name for comparisons. */
export const readDiff = (folder: string, options: string[], paths: string[]): Promise<string> =>
  runGit(['-c', 'core.quotePath=false', 'diff', '--no-color', '--no-ext-diff', '--no-textconv', ...options], {
    folder,
    paths,
  })

/** Returns the remotes. One with different addresses for fetching and pushing appears twice. */
export async function readRemotes(folder: string): Promise<GitRemote[]> {
  const printed = await runGit(['remote', '-v'], { folder })
  const lines = new Set(printed.split('\n').map((line) => line.replace(/ \((?:fetch|push)\).*$/, '')))
  return [...lines].filter(Boolean).map((line) => {
    const [name = '', url = ''] = line.split('\t')
    return { name, url: url.replace(/:\/\/[^/@]*@/, '://') }
  })
}
