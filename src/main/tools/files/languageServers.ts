import type { Diagnostic } from 'vscode-languageserver-protocol'
import type { FileDiagnostics } from '../../../shared/hostApi/editor'

/**
 * Information from the language servers about the user's code. Methods return undefined if no server supports the
 * file.
 */
export interface LanguageServers {
  /** Finds the first declaration of a function, class or method by its name. */
  findSymbolRangeByLsp(
    path: string,
    text: string,
    name: string,
  ): Promise<{ startByte: number; endByte: number; declarations: number } | undefined>
  /** Returns the project that has to be trusted so that a server can check the file. Undefined if none has to. */
  folderToTrust(path: string): Promise<string | undefined>
  /** Returns the errors and warnings in a text. */
  diagnoseFile(path: string, text: string): Promise<Diagnostic[] | undefined>
  /** Returns the last known problems of files that were opened in the editor. */
  aggregateDiagnostics(path?: string): FileDiagnostics[]
}
