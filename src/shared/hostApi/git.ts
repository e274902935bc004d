import type { AnswerWith, OperationResult } from '../result'

/** A changed file, as `git status` tells of it. */
export interface GitFile {
  /** Relative to the folder that was asked about. */
  path: string
  /** What a renamed file was called before. */
  from?: string
  /** One letter, a blank for none: what is staged, and what isn't. Both are "?" for a file that git doesn't know. */
  index: string
  working_dir: string
}

export interface GitStatus {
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

export interface GitBranchSummary {
  current: string
  all: string[]
}

export interface GitRemote {
  name: string
  /** Without the user's name and password. */
  url: string
}

export type GitResetMode = 'soft' | 'mixed' | 'hard'

type Failed = { error: string }

/** What the user's git does in a folder of theirs. `paths` are those of `status`. */
export interface GitApi {
  /** `error` tells why git can't say, or won't look into one that is there. */
  isRepo(repo: string): Promise<{ isRepo: boolean; error?: string }>
  /** Whether git knows under which name to record commits. */
  hasAuthor(repo: string): Promise<boolean>
  init(repo: string): Promise<OperationResult>
  /** Of commits in all repositories of the user. */
  setAuthor(name: string, email: string): Promise<OperationResult>
  status(repo: string): Promise<{ status: GitStatus } | Failed>
  /** The newest first. */
  log(repo: string, count?: number): Promise<{ log: GitLogEntry[] } | Failed>
  branch(repo: string): Promise<{ branches: GitBranchSummary } | Failed>
  /** Commits that the branch's remote doesn't have yet. */
  ahead(repo: string): Promise<{ ahead: number }>
  /** What isn't staged of a file's changes, as a patch. */
  diff(repo: string, path: string): Promise<{ diff: string } | Failed>
  /** What is staged; `from` is the former name of a renamed file. */
  diffStaged(repo: string, path: string, from?: string): Promise<{ diff: string } | Failed>
  remoteList(repo: string): Promise<{ remotes: GitRemote[] } | Failed>

  /** "-A" alone stands for every change. Fails while a conflict is still marked in one of the files. */
  add(repo: string, paths: string[]): Promise<OperationResult>
  unstage(repo: string, paths: string[]): Promise<OperationResult>
  /** Takes back what isn't staged. */
  restore(repo: string, paths: string[]): Promise<OperationResult>
  commit(repo: string, message: string): Promise<OperationResult>
  /** Commits into the last commit. */
  amend(repo: string, message: string): Promise<OperationResult>
  revert(repo: string, hash: string): Promise<OperationResult>
  reset(repo: string, mode: GitResetMode, target: string): Promise<OperationResult>

  checkout(repo: string, branch: string): Promise<OperationResult>
  branchCreate(repo: string, name: string): Promise<OperationResult>
  /** Only a branch that is merged. */
  branchDelete(repo: string, name: string): Promise<OperationResult>
  merge(repo: string, branch: string): Promise<OperationResult>
  /** Takes everything back to before a merge that ended in conflicts. */
  abortMerge(repo: string): Promise<OperationResult>

  remoteAdd(repo: string, name: string, url: string): Promise<OperationResult>
  fetch(repo: string): Promise<OperationResult>
  pull(repo: string): Promise<OperationResult>
  push(repo: string): Promise<OperationResult>
  /** Asks where to. */
  clone(url: string): Promise<AnswerWith<{ path: string; name: string }> | { canceled: true }>
}
