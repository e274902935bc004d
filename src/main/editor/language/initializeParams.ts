import { basename } from 'node:path'
import type { LspServerConfig } from '../../../shared/hostApi/lsp'
import { fileUriForPath } from '../../../shared/language/fileUri'

const capabilities = {
  textDocument: {
    completion: { completionItem: { snippetSupport: true } },
    hover: { contentFormat: ['markdown', 'plaintext'] },
    declaration: { linkSupport: true },
    definition: { linkSupport: true },
    typeDefinition: { linkSupport: true },
    implementation: { linkSupport: true },
    references: {},
    documentSymbol: { hierarchicalDocumentSymbolSupport: true },
    formatting: {},
    rangeFormatting: {},
    signatureHelp: {},
    rename: {},
    codeAction: { codeActionLiteralSupport: { codeActionKind: { valueSet: [] } } },
    publishDiagnostics: {}, // the TypeScript server publishes no diagnostics without it
  },
  workspace: { configuration: false, workspaceFolders: true },
}

/** Returns the parameters for starting a server. Servers use English if `locale` is missing or not supported. */
export function initializeParams({ initOptions }: LspServerConfig, folder: string, locale?: string) {
  const uri = fileUriForPath(folder)
  return {
    processId: process.pid,
    rootUri: uri,
    rootPath: folder,
    workspaceFolders: [{ uri, name: basename(folder) }],
    capabilities,
    locale,
    initializationOptions: initOptions ? { ...initOptions, locale } : {}, // the TypeScript server reads the locale here
  }
}
