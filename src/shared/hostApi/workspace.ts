import type { AnswerWith, Failure, OperationResult, Subscribe } from '../result'

/** A folder that the user works in. */
export interface Workspace {
  path: string
  name: string
}

export interface RecentWorkspace extends Workspace {
  /** Milliseconds of the latest opening. */
  time: number
}

export interface FileTreeNode {
  name: string
  path: string
  type: 'file' | 'directory'
  children?: FileTreeNode[]
}

/** The names of what lies in one folder, in the order in which they are shown. */
export interface FolderContent {
  folders: string[]
  files: string[]
}

export interface ReplaceOptions {
  query: string
  replaceText: string
  matchCase?: boolean
  matchWholeWord?: boolean
  useRegex?: boolean
}

export interface SearchOptions extends Omit<ReplaceOptions, 'replaceText'> {
  /** Also in what the tree shows only with hidden files. What a pattern names is searched in any case. */
  withHidden?: boolean
  includePatterns?: string[]
  excludePatterns?: string[]
  /** Looks only into these: paths within the folder. */
  files?: string[]
}

/** A line that fits, with its first place that does. */
export interface SearchHit {
  path: string
  name: string
  /** Lines and columns count from 1. */
  line: number
  column: number
  /** The line, or the part of a long one around that place. */
  content: string
  /** What fits in `content`: from a letter up to another. */
  marks: [start: number, end: number][]
}

export interface SearchResult {
  /** In order of path and line. */
  hits: SearchHit[]
  /** Why there may be more, in a sentence. */
  incomplete?: string
}

export interface FoundFiles {
  /** The best first. */
  files: {
    name: string
    path: string
    /** The path within the folder, with "/" between its parts. */
    place: string
    /** The letters of the name that fit the query. */
    positions: number[]
  }[]
  /** The folder has changed, or is new: who asks again may be told more. */
  isReading: boolean
}

export interface FileChange {
  /** The folder exactly as passed to `watch`. */
  workspacePath: string
  event: 'rename' | 'change'
  filename: string
}

interface FileText {
  content: string
  /** How the file writes it, such as "GBK". */
  encoding?: string
  /** Another text has another one. */
  version: string
  /** The text shows only a part of the bytes: saving it would destroy the file. */
  undecodable?: true
}

type WrittenText = { success: true; version: string } | (Failure & { found?: 'nothing' | 'another' })
type WrittenPath = AnswerWith<{ path: string }>

export interface CopiedTogether {
  /** The name of the one that they needed for themselves, if they did. */
  ownFolder?: string
  failed: { path: string; error: string }[]
}

export interface WorkspaceApi {
  openFolder(): Promise<Workspace | null>
  /** A folder dialog that remembers nothing. */
  chooseFolder(): Promise<Workspace | null>
  getRecent(): Promise<RecentWorkspace[]>
  addRecent(path: string, name: string): Promise<void>
  removeRecent(path: string): Promise<void>
  onRecentUpdated: Subscribe<[]>
  /** In the one window that holds the code editor alone. */
  openEditorWindow(path: string, name: string): Promise<OperationResult>
  readDir(folder: string): Promise<FileTreeNode[]>
  /** One level of it. Hidden files and what tools make come only when they are wanted. */
  listFolder(folder: string, withHidden?: boolean): Promise<FolderContent | { error: string }>
  readFile(path: string): Promise<FileText | { error: string }>
  /**
   * With `replaces`, the version of the text that was read, only while the file still holds that: otherwise it is told
   * what was `found`. Without it, missing folders are made.
   */
  writeFile(path: string, content: string, replaces?: string): Promise<WrittenText>
  /** What the program has noted in a folder under that name; empty when there is nothing. */
  readNote(folder: string, name: string): Promise<string>
  writeNote(folder: string, name: string, text: string): Promise<OperationResult>
  createFile(folder: string, name: string): Promise<WrittenPath>
  /** Only in a folder that is there. */
  createDir(parent: string, name: string): Promise<WrittenPath>
  /** Replaces a file of the same name, unless both are to be kept: then the copy gets a number. */
  copyFile(source: string, folder: string, keepsBoth?: boolean): Promise<WrittenPath>
  /**
   * Keeps their places to one another, so that a page finds its pictures, and replaces nothing: where something else
   * has one of the places, all go into a folder of their own in this one.
   */
  copyTogether(sources: string[], folder: string): Promise<AnswerWith<CopiedTogether>>
  /** Never replaces anything: without `keepsBoth` it fails where a file has the name. */
  moveFile(
    source: string,
    folder: string,
    keepsBoth?: boolean,
  ): Promise<AnswerWith<{ path: string; moved: boolean }>>
  delete(path: string, recursive: boolean): Promise<OperationResult>
  /** In the system's file manager. */
  reveal(path: string): Promise<OperationResult>
  /** With the system's program for it. */
  openFile(path: string): Promise<OperationResult>
  /** A window's next search of the whole folder ends this one, which then has no hits. */
  searchFiles(root: string, options: SearchOptions): Promise<SearchResult>
  /** Files by name, of which some letters are enough. Hidden ones come when they are wanted, or their folder is named. */
  findFiles(folder: string, query: string, withHidden?: boolean): Promise<FoundFiles>
  replaceInFile(path: string, options: ReplaceOptions): Promise<AnswerWith<{ replaced: boolean }>>
  replaceAllFiles(
    root: string,
    paths: string[],
    options: ReplaceOptions,
  ): Promise<AnswerWith<{ replacedCount: number; errorCount: number }>>
  /** Takes back this window's latest replacement, where nobody has changed a file since. */
  undoReplace(): Promise<{ restoredCount: number; errorCount: number }>
  watch(folder: string): Promise<boolean>
  unwatch(folder: string): Promise<boolean>
  /** What changed within a moment comes together. */
  onFileChanged: Subscribe<FileChange[]>
  /** Tells of changes of one file, unless those of the watched folder have it: others lie elsewhere, or are generated. */
  followFile(path: string, watchedFolder?: string): Promise<void>
  unfollowFile(path: string): Promise<void>
  onFollowedChanged: Subscribe<[path: string]>
}
