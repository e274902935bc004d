/** A symbol that the main process has found without a language server. Lines count from 0. */
export interface IndexedSymbol {
  name: string
  kind: 'function' | 'class' | 'interface' | 'type' | 'enum' | 'variable' | 'method'
  startLine: number
  endLine: number
}

export interface IndexedFile {
  filePath: string
  language: string
  symbols: IndexedSymbol[]
  lastIndexed: number
  contentHash: string
}

export interface SymbolMatch {
  file: IndexedFile
  symbol: IndexedSymbol
}

export interface CodeContextRequest {
  currentFilePath?: string
  openFilePaths: string[]
  workspacePath: string
}

/** The code around a file, as context for a model. */
export interface CodeContext {
  currentFile?: {
    path: string
    language: string
    /** The beginning of the file. */
    content: string
    /** The number of lines in the whole file. */
    lines: number
    symbols: string[]
  }
  relatedFiles: RelatedFile[]
  projectStructure: { rootPath: string; directories: string[]; fileCount: number; languages: string[] }
  diagnostics: string[]
  openTabs: string[]
}

export interface RelatedFile {
  path: string
  language: string
  summary: string
  relevance: number
}
