import { useEffect } from 'react'
import { create } from 'zustand'
import type { GitFile, GitLogEntry, GitRemote, GitUnfinished } from '../../../../shared/hostApi/git'
import { onFilesChanged } from '../folder/changes'
import { folderPath, useFolder } from '../folder/useFolder'

const MOST_COMMITS = 10

interface Git {
  /** Missing until it is known. */
  isRepo?: boolean
  /** Why git can't look into the folder. */
  error?: string
  branch: string
  branches: string[]
  /** Commits that are not pushed. */
  ahead: number
  files: GitFile[]
  /** What git has begun and the user is to finish. */
  unfinished?: GitUnfinished
  /** The newest first. */
  log: GitLogEntry[]
  remotes: GitRemote[]
}

const nothing: Git = { branch: '', branches: [], ahead: 0, files: [], log: [], remotes: [] }

/** How the open folder stands, as git sees it. */
export const useGit = create<Git>()(() => nothing)

let reading = Promise.resolve()
let next: Promise<void> | undefined

/** Reads all of it anew. One reading follows the other; all that ask meanwhile share the next. */
export function refreshGit(): Promise<void> {
  next ??= reading.then(() => {
    next = undefined
    reading = read().catch(() => {}) // what is known stays
    return reading
  })
  return next
}

async function read(): Promise<void> {
  const folder = folderPath()
  if (!folder) return
  const { git } = hostApi
  const { isRepo, error } = await git.isRepo(folder)
  if (folder !== folderPath()) return
  if (!isRepo) return useGit.setState({ ...nothing, isRepo, error }, true)
  const [status, branch, { ahead }, log, remotes] = await Promise.all([
    git.status(folder),
    git.branch(folder),
    git.ahead(folder),
    git.log(folder, MOST_COMMITS),
    git.remoteList(folder),
  ])
  if (folder !== folderPath()) return
  // What can't be read stays as it was.
  useGit.setState({
    isRepo,
    error,
    ahead,
    ...('status' in status && { files: status.status.files, unfinished: status.status.unfinished }),
    ...('branches' in branch && { branch: branch.branches.current, branches: branch.branches.all }),
    ...('log' in log && log),
    ...('remotes' in remotes && remotes),
  })
}

/** Keeps it true for as long as the component is shown, whoever changes the folder. */
export function useGitWatch(): void {
  const path = useFolder(({ folder }) => folder?.path)
  useEffect(() => {
    useGit.setState(nothing, true)
    if (path) void refreshGit()
    return onFilesChanged(() => void refreshGit())
  }, [path])
}
