import type {
  CompletionItem,
  Diagnostic,
  Location,
  Range,
  SymbolInformation,
  SymbolKind,
  TextEdit,
  WorkspaceSymbol,
} from 'vscode-languageserver-protocol'
import type { CodeContext, CodeContextRequest, SymbolMatch } from '../language/projectIndex'
import type { Failure } from '../result'
import type { Diff } from '../text/diff/computeDiff'

/** Lines and characters count from 0. */
export interface EditorPosition {
  sessionId: string
  uri: string
  line: number
  character: number
}

export interface DiagnosticCounts {
  errors: number
  warnings: number
  infos: number
  hints: number
}

export interface FileDiagnostics {
  uri: string
  diagnostics: Diagnostic[]
}

export interface EditorCompletion extends Pick<
  CompletionItem,
  | 'label'
  | 'kind'
  | 'detail'
  | 'insertTextFormat'
  | 'filterText'
  | 'sortText'
  | 'commitCharacters'
  | 'additionalTextEdits'
> {
  documentation?: string
  insertText: string
  range?: Range
}

export interface EditorCompletions {
  isIncomplete: boolean
  items: EditorCompletion[]
}

export interface EditorHover {
  contents: { kind: 'markdown' | 'plaintext'; value: string }[]
  range?: Range
}

export interface EditorSymbol {
  name: string
  kind: SymbolKind
  detail?: string
  range: Range
  selectionRange?: Range
  children?: EditorSymbol[]
}

interface Formatting {
  sessionId: string
  uri: string
  tabSize?: number
  insertSpaces?: boolean
}

interface ProjectTotals {
  success: true
  totalFiles: number
  totalSymbols: number
}

/** Language features and code analysis of the main process. */
export interface EditorApi {
  /** Returns the diagnostics of one file, or of all files that the editor has opened. */
  getDiagnostics(request: {
    uri?: string
    filePath?: string
  }): Promise<
    | { uri: string; diagnostics: Diagnostic[]; counts: DiagnosticCounts }
    | { diagnostics: FileDiagnostics[]; counts: DiagnosticCounts }
  >
  getCompletions(request: EditorPosition): Promise<EditorCompletions & { error?: string }>
  getHover(request: EditorPosition): Promise<EditorHover | null>
  goToDefinition(request: EditorPosition): Promise<Location | Location[] | null>
  goToTypeDefinition(request: EditorPosition): Promise<Location | Location[] | null>
  findReferences(request: EditorPosition & { includeDeclaration?: boolean }): Promise<Location[]>
  formatDocument(request: Formatting): Promise<TextEdit[] | null>
  formatRange(request: Formatting & { range: Range }): Promise<TextEdit[] | null>
  getDocumentSymbols(request: { sessionId: string; uri: string }): Promise<EditorSymbol[]>
  getWorkspaceSymbols(request: {
    sessionId: string
    query: string
  }): Promise<(SymbolInformation | WorkspaceSymbol)[]>
  /** Indexes the project's files. Symbol searches find nothing before that. */
  buildProjectIndex(folder?: string): Promise<ProjectTotals | Failure>
  searchProjectSymbols(query: string): Promise<SymbolMatch[]>
  getProjectSummary(): Promise<string>
  /** Collects the code around a file. `formatted` is the same as text for a model. */
  buildCodeContext(request: CodeContextRequest): Promise<{ context: CodeContext; formatted: string }>
  /** Compares two texts. `unified` is the difference in patch format. */
  computeDiff(texts: { oldText: string; newText: string }): Promise<{ diff: Diff; unified: string }>
}
