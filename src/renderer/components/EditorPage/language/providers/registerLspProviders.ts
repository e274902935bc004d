/*
 * Connects the language server features to Monaco. It first waits for the list of served
 * languages, then registers each provider with that same list, so none of these features respond
 * before the list has arrived. The disposables that Monaco returns are not kept, so the
 * registrations last as long as the page, and a second call would add every provider again.
 */
import { monaco } from '../../../CodeEditor/monaco'
import { servedLanguages } from '../../../LanguageClient/servers'
import { codeActions } from './codeActions'
import { completion } from './completion'
import { hover, signatureHelp } from '../../../LanguageClient/descriptions'
import { formatting, rangeFormatting } from './formatting'
import { declaration, definition, implementation, references, symbols, typeDefinition } from './places'
import { rename } from './rename'

/** Registers language servers as providers for all languages that they support. */
export async function registerLspProviders(): Promise<void> {
  // The list is read once; languages that become available later are not covered by these
  // registrations.
  const languages = await servedLanguages()
  const { languages: features } = monaco
  features.registerCompletionItemProvider(languages, completion)
  features.registerHoverProvider(languages, hover)
  features.registerSignatureHelpProvider(languages, signatureHelp)
  features.registerDefinitionProvider(languages, definition)
  features.registerDeclarationProvider(languages, declaration)
  features.registerTypeDefinitionProvider(languages, typeDefinition)
  features.registerImplementationProvider(languages, implementation)
  features.registerReferenceProvider(languages, references)
  features.registerDocumentSymbolProvider(languages, symbols)
  features.registerDocumentFormattingEditProvider(languages, formatting)
  features.registerDocumentRangeFormattingEditProvider(languages, rangeFormatting)
  features.registerRenameProvider(languages, rename)
  features.registerCodeActionProvider(languages, codeActions)
}
