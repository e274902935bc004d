import { useEffect } from 'react'
import { create } from 'zustand'
import type { GitFile, GitLogEntry, GitRemote, GitUnfinished } from '../../../../shared/hostApi/git'
import { onFilesChanged } from '../folder/fileChanges'
import { folderPath, useFolder } from '../folder/useFolder'

const MAX_COMMITS = 10

interface Git {
  /** Undefined until it is known. */
  isRepo?: boolean
  /** Why Git can't read the folder. */
  error?: string
  branch: string
  branches: string[]
  /** The number of commits that haven't been pushed. */
  ahead: number
  files: GitFile[]
  /** A merge or similar operation that the user has to finish. */
  unfinished?: GitUnfinished
  /** The newest commits, the newest first. */
  log: GitLogEntry[]
  remotes: GitRemote[]
}

const nothing: Git = { branch: '', branches: [], ahead: 0, files: [], log: [], remotes: [] }

/** The Git state of the open folder. */
export const useGit = create<Git>()(() => nothing)

let reading = Promise.resolve()
let next: Promise<void> | undefined

/** Reads the Git state again. Only one read runs at a time; all calls made meanwhile share the next one. */
export function refreshGit(): Promise<void> {
  next ??= reading.then(() => {
    next = undefined
    reading = read().catch(() => {}) // keeps the last known state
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
    git.log(folder, MAX_COMMITS),
    git.remoteList(folder),
  ])
  if (folder !== folderPath()) return
  // Values that can't be read keep their last state.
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

/** Keeps the Git state up to date while the component is mounted. */
export function useGitWatch(): void {
  const path = useFolder(({ folder }) => folder?.path)
  useEffect(() => {
    useGit.setState(nothing, true)
    if (path) void refreshGit()
    return onFilesChanged(() => void refreshGit())
  }, [path])
}
