import type { Diagnostic } from 'vscode-languageserver-protocol'
import type { FileDiagnostics } from '../../../shared/hostApi/editor'
import type { LspMessage } from '../../../shared/hostApi/lsp'
import { worstFirst } from '../../../shared/language/diagnostics'
import { pathFromFileUri } from '../../../shared/language/fileUri'
import { isRecord } from '../../../shared/record'

/**
 * What servers have published of the files that the editor has had open, as they stood there. A file without an entry
 * was never open, which doesn't make it clean.
 */
export class DiagnosticsCache {
  /** By address, as servers write it. */
  private readonly files = new Map<string, Diagnostic[]>()

  hear({ method, params }: LspMessage): void {
    if (method !== 'textDocument/publishDiagnostics' || !isRecord(params)) return
    const { uri, diagnostics } = params
    if (typeof uri === 'string' && Array.isArray(diagnostics)) this.files.set(uri, diagnostics)
  }

  /** Of all files or of one, in each the worst first. */
  aggregateDiagnostics(path?: string): FileDiagnostics[] {
    return [...this.files]
      .filter(([uri]) => path === undefined || pathFromFileUri(uri) === path)
      .map(([uri, diagnostics]) => ({ uri, diagnostics: worstFirst(diagnostics) }))
  }
}
