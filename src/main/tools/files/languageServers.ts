import type { Diagnostic } from 'vscode-languageserver-protocol'
import type { FileDiagnostics } from '../../../shared/hostApi/editor'

/** What language servers tell of the user's code. Each answers undefined where none does. */
export interface LanguageServers {
  /** Where a function, class or method stands in a text, the first of all that bear its name. */
  findSymbolRangeByLsp(
    path: string,
    text: string,
    name: string,
  ): Promise<{ startByte: number; endByte: number; declarations: number } | undefined>
  /** What is wrong with a text. */
  diagnoseFile(path: string, text: string): Promise<Diagnostic[] | undefined>
  /** Of the files that the user has had open in the editor, as they stood there. */
  aggregateDiagnostics(path?: string): FileDiagnostics[]
}
