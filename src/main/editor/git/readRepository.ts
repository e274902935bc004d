import { posix } from 'node:path'
import type {
  GitBranchSummary,
  GitFile,
  GitLogEntry,
  GitRemote,
  GitStatus,
} from '../../../shared/hostApi/git'
import { messageOf } from '../../../shared/result'
import { runGit } from '../../workspace/runGit'

/** Throws when git can't say: it isn't installed, or the folder belongs to somebody else. */
export async function isRepository(folder: string): Promise<boolean> {
  try {
    await runGit(['rev-parse', '--git-dir'], { folder, env: { LC_ALL: 'C' } })
    return true
  } catch (error) {
    if (messageOf(error).includes('not a git repository (or any')) return false
    throw error
  }
}

export async function readStatus(folder: string): Promise<GitStatus> {
  const prefix = await runGit(['rev-parse', '--show-prefix'], { folder })
  const current = await runGit(['branch', '--show-current'], { folder }) // also before the first commit
  const printed = await runGit(['status', '--porcelain', '-u', '-z'], { folder })
  return { current: current.trimEnd() || 'HEAD', files: filesOf(printed, prefix.slice(0, -1)) }
}

/** git names files from the top of the repository; the folder may lie further down. */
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

/** Without a branch, git's own words for that count as the current one. */
export async function readBranches(folder: string): Promise<GitBranchSummary> {
  const printed = await runGit(['branch', '--no-color', '--format=%(HEAD)%(refname:lstrip=2)'], { folder })
  const lines = printed.split('\n').filter(Boolean)
  const current = lines.find((line) => line.startsWith('*'))?.slice(1) ?? ''
  return { current, all: lines.map((line) => line.slice(1)) }
}

export async function countAhead(folder: string): Promise<number> {
  return Number(await runGit(['rev-list', '--count', '@{upstream}..HEAD'], { folder }))
}

/** Programs that a repository's settings name for the comparison aren't run. */
export const readDiff = (folder: string, options: string[], paths: string[]): Promise<string> =>
  runGit(['diff', '--no-color', '--no-ext-diff', '--no-textconv', ...options, '--', ...paths], { folder })

/** One whose addresses for fetching and pushing differ is listed with both. */
export async function readRemotes(folder: string): Promise<GitRemote[]> {
  const printed = await runGit(['remote', '-v'], { folder })
  const lines = new Set(printed.split('\n').map((line) => line.replace(/ \((?:fetch|push)\).*$/, '')))
  return [...lines].filter(Boolean).map((line) => {
    const [name = '', url = ''] = line.split('\t')
    return { name, url: url.replace(/:\/\/[^/@]*@/, '://') }
  })
}
