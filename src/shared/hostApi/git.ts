import type { AnswerWith, OperationResult, Subscribe } from '../result'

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

/** What git has begun in a folder and waits for the user to finish or give up, mostly because of conflicts. */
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
  /**
   * Also finishes what git has begun, such as a merge; then the message may be empty, and git's own stands. A rebase
   * goes on with its next commit.
   */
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
  /** Takes everything back to before the merge, or whatever else is unfinished. */
  abortMerge(repo: string): Promise<OperationResult>

  remoteAdd(repo: string, name: string, url: string): Promise<OperationResult>
  fetch(repo: string): Promise<OperationResult>
  /** Merges when both sides have commits, unless the user has set another way. */
  pull(repo: string): Promise<OperationResult>
  /** Never merges: fails while the remote has commits that the branch lacks. */
  push(repo: string): Promise<OperationResult>
  /** Asks where to. Only one runs at a time for a window. */
  clone(url: string): Promise<AnswerWith<{ path: string; name: string }> | { canceled: true }>
  stopCloning(): Promise<void>
  /** How far it is, in percent of its present step. */
  onCloneProgress: Subscribe<[{ step: string; percent: number }]>
}
