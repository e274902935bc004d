import type { Diagnostic } from 'vscode-languageserver-protocol'
import type { FileDiagnostics } from '../../../shared/hostApi/editor'
import type { LspMessage } from '../../../shared/hostApi/lsp'
import { worstFirst } from '../../../shared/language/diagnostics'
import { pathFromFileUri } from '../../../shared/language/fileUri'
import { isRecord } from '../../../shared/record'

/**
 * Stores the diagnostics that language servers publish for files that were open in the editor. A file without an
 * entry was never open, so it may still have errors.
 */
export class DiagnosticsCache {
  /** Diagnostics by the file's URI, as written by the servers. */
  private readonly files = new Map<string, Diagnostic[]>()

  handleMessage({ method, params }: LspMessage): void {
    if (method !== 'textDocument/publishDiagnostics' || !isRecord(params)) return
    const { uri, diagnostics } = params
    if (typeof uri === 'string' && Array.isArray(diagnostics)) this.files.set(uri, diagnostics)
  }

  /** Returns the diagnostics of all files or of one, the most severe first in each file. */
  aggregateDiagnostics(path?: string): FileDiagnostics[] {
    return [...this.files]
      .filter(([uri]) => path === undefined || pathFromFileUri(uri) === path)
      .map(([uri, diagnostics]) => ({ uri, diagnostics: worstFirst(diagnostics) }))
  }
}
