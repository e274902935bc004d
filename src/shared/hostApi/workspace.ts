import type { TextEncoding } from '../text/encodings'
import type { ResultWith, Failure, OperationResult, Subscribe } from '../result'

/** A folder that the user works in. */
export interface Workspace {
  path: string
  name: string
}

export interface RecentWorkspace extends Workspace {
  /** When the folder was last opened, in milliseconds since 1970. */
  time: number
}

export interface FileTreeNode {
  name: string
  path: string
  type: 'file' | 'directory'
  children?: FileTreeNode[]
}

/** The names in one folder, in display order. */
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
  /** Also searches hidden files. Files that match `includePatterns` are always searched. */
  withHidden?: boolean
  includePatterns?: string[]
  excludePatterns?: string[]
  /** Searches only these files, given as paths relative to the folder. */
  files?: string[]
  /** Texts that are searched in place of their files, because the user hasn't saved them yet. */
  unsaved?: { path: string; text: string }[]
}

/** A matching line, with the position of its first match. */
export interface SearchHit {
  path: string
  name: string
  /** Lines and columns count from 1. */
  line: number
  column: number
  /** The line; of a long line, the part around the match. */
  content: string
  /** The matches in `content`, as start and end index. */
  marks: [start: number, end: number][]
}

export interface SearchResult {
  /** Sorted by path and line. */
  hits: SearchHit[]
  /** Explains why there may be more matches. */
  incomplete?: string
}

export interface FoundFiles {
  /** The best match first. */
  files: {
    name: string
    path: string
    /** The path relative to the folder, separated by "/". */
    place: string
    /** The positions of the matching letters in the name. */
    positions: number[]
  }[]
  /** The folder is still being read: the same search may find more files later. */
  isReading: boolean
}

export interface FileChange {
  /** The folder exactly as passed to `watch`. */
  workspacePath: string
  event: 'rename' | 'change'
  filename: string
}

export interface FileText {
  content: string
  /** The file's encoding, such as "GBK". */
  encoding?: string
  /** Changes whenever the content changes. */
  version: string
  /** Not all bytes could be decoded: saving the text would destroy the file. */
  undecodable?: true
}

/** The encodings that the user has chosen. Without them, the file keeps the one that it seems to have. */
export interface ChosenEncodings {
  /** The file's encoding. It isn't used if the file turns out to have another one. */
  from?: TextEncoding
  /** The encoding to write the text in, if it isn't the file's own. */
  to?: TextEncoding
}

type WrittenText = { success: true; version: string } | (Failure & { found?: 'nothing' | 'another' })
type WrittenPath = ResultWith<{ path: string }>

export interface CopiedTogether {
  /** The name of the new folder that was created for the copies, if one was necessary. */
  ownFolder?: string
  failed: { path: string; error: string }[]
}

export interface WorkspaceApi {
  openFolder(): Promise<Workspace | null>
  /** Lets the user choose a folder, without adding it to the recent ones. */
  chooseFolder(): Promise<Workspace | null>
  getRecent(): Promise<RecentWorkspace[]>
  addRecent(path: string, name: string): Promise<void>
  removeRecent(path: string): Promise<void>
  /** Removes all recent folders of the signed-in user. */
  clearRecent(): Promise<void>
  onRecentUpdated: Subscribe<[]>
  /** Opens the folder in the separate editor window, of which there is only one. */
  openEditorWindow(path: string, name: string): Promise<OperationResult>
  readDir(folder: string): Promise<FileTreeNode[]>
  /** Lists one folder without its subfolders. Hidden and generated files are included only with `withHidden`. */
  listFolder(folder: string, withHidden?: boolean): Promise<FolderContent | { error: string }>
  /** Reads a text file. If `encoding` can't be its encoding, that is detected as usual. */
  readFile(path: string, encoding?: TextEncoding): Promise<FileText | { error: string }>
  /**
   * Writes a text file and creates missing folders. With `replaces`, the version of the text that was read, it writes
   * only if the file still has that version; otherwise `found` tells what is there instead.
   */
  writeFile(
    path: string,
    content: string,
    replaces?: string,
    encodings?: ChosenEncodings,
  ): Promise<WrittenText>
  /** Reads a note that the program has stored in a folder; empty when there is none. */
  readNote(folder: string, name: string): Promise<string>
  writeNote(folder: string, name: string, text: string): Promise<OperationResult>
  createFile(folder: string, name: string): Promise<WrittenPath>
  /** Creates a folder. Fails when the parent doesn't exist. */
  createDir(parent: string, name: string): Promise<WrittenPath>
  /** Copies a file. Replaces a file of the same name, unless `keepsBoth` is set: then the copy's name gets a number. */
  copyFile(source: string, folder: string, keepsBoth?: boolean): Promise<WrittenPath>
  /**
   * Copies files and keeps their relative positions, so that a web page still finds its images. Replaces nothing: if
   * one of the names is taken, all files are copied into a new subfolder.
   */
  copyTogether(sources: string[], folder: string): Promise<ResultWith<CopiedTogether>>
  /** Moves a file. Replaces nothing: without `keepsBoth`, it fails when the name is taken. */
  moveFile(
    source: string,
    folder: string,
    keepsBoth?: boolean,
  ): Promise<ResultWith<{ path: string; moved: boolean }>>
  delete(path: string, recursive: boolean): Promise<OperationResult>
  /** Shows the file in the system's file manager. */
  reveal(path: string): Promise<OperationResult>
  /** Opens the file with the system's default program. */
  openFile(path: string): Promise<OperationResult>
  /**
   * Searches in files. A new search of the whole folder cancels the window's previous one, which then returns no hits.
   */
  searchFiles(root: string, options: SearchOptions): Promise<SearchResult>
  /**
   * Finds files by some letters of their name. Hidden files are included with `withHidden`, or when the query names
   * their folder.
   */
  findFiles(folder: string, query: string, withHidden?: boolean): Promise<FoundFiles>
  replaceInFile(path: string, options: ReplaceOptions): Promise<ResultWith<{ replaced: boolean }>>
  replaceAllFiles(
    root: string,
    paths: string[],
    options: ReplaceOptions,
  ): Promise<ResultWith<{ replacedCount: number; errorCount: number }>>
  /** Undoes this window's last replacement in all files that haven't been changed since. */
  undoReplace(): Promise<{ restoredCount: number; errorCount: number }>
  watch(folder: string): Promise<boolean>
  unwatch(folder: string): Promise<boolean>
  /** Changes are collected for a moment and sent together. */
  onFileChanged: Subscribe<FileChange[]>
  /**
   * Reports changes of one file. Does nothing if `watchedFolder` already reports them, which it doesn't for generated
   * files.
   */
  followFile(path: string, watchedFolder?: string): Promise<void>
  unfollowFile(path: string): Promise<void>
  onFollowedChanged: Subscribe<[path: string]>
}
