/** What the main process knows of a project without a language server. Lines count from 0. */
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

/** What a model is told of the code around a file. */
export interface CodeContext {
  currentFile?: {
    path: string
    language: string
    /** Its beginning. */
    content: string
    /** How many it has in all. */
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
