import type { ResultWith, OperationResult, Subscribe } from '../result'

/** A changed file, as `git status` reports it. */
export interface GitFile {
  /** The path relative to the requested folder. */
  path: string
  /** The previous name of a renamed file. */
  from?: string
  /**
   * `index` is the status letter of staged changes, `working_dir` that of unstaged ones; a space means unchanged. Both
   * are "?" for an untracked file.
   */
  index: string
  working_dir: string
}

/** An operation that git has started and that the user has to finish or abort, usually because of conflicts. */
export type GitUnfinished = 'merge' | 'rebase' | 'cherry-pick' | 'revert'

export interface GitStatus {
  unfinished?: GitUnfinished
  /** The branch, or "HEAD" when none is checked out. */
  current: string
  files: GitFile[]
}

export interface GitLogEntry {
  /** The complete id of the commit. */
  hash: string
  date: string
  message: string
  author_name: string
  author_email: string
}

export interface GitFileLogEntry extends GitLogEntry {
  /** The file's name in this commit, relative to the repository's root. */
  path: string
  /** The previous name if the commit has renamed the file. */
  from?: string
}

export interface GitBranchSummary {
  current: string
  all: string[]
}

export interface GitRemote {
  name: string
  /** The address without the user's name and password. */
  url: string
}

export type GitResetMode = 'soft' | 'mixed' | 'hard'

type Failed = { error: string }

/** Runs the user's git in a folder. `paths` are relative paths as returned by `status`. */
export interface GitApi {
  /** `error` explains why git can't tell, or why it refuses to use an existing repository. */
  isRepo(repo: string): Promise<{ isRepo: boolean; error?: string }>
  /** Returns whether git has a user name and email for commits. */
  hasAuthor(repo: string): Promise<boolean>
  init(repo: string): Promise<OperationResult>
  /** Sets the name and email in the user's global git configuration. */
  setAuthor(name: string, email: string): Promise<OperationResult>
  status(repo: string): Promise<{ status: GitStatus } | Failed>
  /** Returns the commits, newest first. */
  log(repo: string, count?: number): Promise<{ log: GitLogEntry[] } | Failed>
  /** Returns the commits that have changed a file, newest first, also under its former names. */
  fileLog(repo: string, path: string): Promise<{ log: GitFileLogEntry[] } | Failed>
  /** Returns a file's texts before and after a commit. One that didn't exist is empty. */
  fileChange(
    repo: string,
    change: Pick<GitFileLogEntry, 'hash' | 'path' | 'from'>,
  ): Promise<{ before: string; after: string } | Failed>
  branch(repo: string): Promise<{ branches: GitBranchSummary } | Failed>
  /** Returns the number of commits that haven't been pushed. */
  ahead(repo: string): Promise<{ ahead: number }>
  /** Returns the unstaged changes of a file as a patch. */
  diff(repo: string, path: string): Promise<{ diff: string } | Failed>
  /** Returns the staged changes of a file as a patch; `from` is the previous name of a renamed file. */
  diffStaged(repo: string, path: string, from?: string): Promise<{ diff: string } | Failed>
  remoteList(repo: string): Promise<{ remotes: GitRemote[] } | Failed>

  /** Stages files; "-A" stages every change. Fails when one of the files still contains conflict markers. */
  add(repo: string, paths: string[]): Promise<OperationResult>
  unstage(repo: string, paths: string[]): Promise<OperationResult>
  /** Discards unstaged changes. */
  restore(repo: string, paths: string[]): Promise<OperationResult>
  /**
   * Commits the staged changes. Also finishes an operation such as a merge: then the message may be empty, and git's
   * own message is used. A rebase continues with its next commit.
   */
  commit(repo: string, message: string): Promise<OperationResult>
  /** Adds the staged changes to the last commit. */
  amend(repo: string, message: string): Promise<OperationResult>
  revert(repo: string, hash: string): Promise<OperationResult>
  reset(repo: string, mode: GitResetMode, target: string): Promise<OperationResult>

  checkout(repo: string, branch: string): Promise<OperationResult>
  branchCreate(repo: string, name: string): Promise<OperationResult>
  /** Deletes a branch. Fails when it isn't merged. */
  branchDelete(repo: string, name: string): Promise<OperationResult>
  merge(repo: string, branch: string): Promise<OperationResult>
  /** Aborts a merge or any other unfinished operation, and restores the state before it. */
  abortMerge(repo: string): Promise<OperationResult>

  remoteAdd(repo: string, name: string, url: string): Promise<OperationResult>
  fetch(repo: string): Promise<OperationResult>
  /** Merges when both sides have new commits, unless the user has configured git differently. */
  pull(repo: string): Promise<OperationResult>
  /** Fails when the remote has commits that the branch lacks. Never merges. */
  push(repo: string): Promise<OperationResult>
  /** Asks the user for the target folder, and clones into it. Each window can clone one repository at a time. */
  clone(url: string): Promise<ResultWith<{ path: string; name: string }> | { canceled: true }>
  /** Stops the clone, fetch, pull or push that this window has started. */
  stop(): Promise<void>
  /** Reports the progress of the current step in percent. */
  onCloneProgress: Subscribe<[{ step: string; percent: number }]>
}
