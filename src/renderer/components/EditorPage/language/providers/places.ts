/*
 * Answers the editor's questions about where things are: definitions, declarations,
 * implementations, references and the symbols of a document. Each provider sends one kind of
 * request for the model and converts the reply to editor types. Failed requests count as empty
 * replies, so the editor then finds nothing instead of getting an error.
 */
import type { Location, LocationLink } from 'vscode-languageserver-protocol'
import type { EditorSymbol } from '../../../../../shared/hostApi/editor'
import { pathFromFileUri } from '../../../../../shared/language/fileUri'
import { readSymbols } from '../../../../../shared/language/readReplies'
import { monaco } from '../../../CodeEditor/monaco'
import { requestForModel } from '../../../LanguageClient/documents'
import { toEditorRange, toLspPosition } from '../../../LanguageClient/positions'
import { uriOfPath } from '../targets'

/**
 * Builds a provider method for one LSP request. The navigation providers differ only in the method
 * name that they pass here.
 */
const find =
  (method: string) =>
  async (model: monaco.editor.ITextModel, position: monaco.Position, token: monaco.CancellationToken) => {
    const params = { position: toLspPosition(position) }
    return placesIn(await requestForModel<Places>(model, method, { params, token }).catch(() => null))
  }

export const definition = { provideDefinition: find('definition') }
export const typeDefinition = { provideTypeDefinition: find('typeDefinition') }
export const implementation = { provideImplementation: find('implementation') }

/** Falls back to the definition, because in most languages that is also the declaration. */
export const declaration: monaco.languages.DeclarationProvider = {
  async provideDeclaration(...args) {
    const places = await find('declaration')(...args)
    return places.length > 0 ? places : find('definition')(...args)
  },
}

export const references: monaco.languages.ReferenceProvider = {
  async provideReferences(model, position, context, token) {
    // The declaration is requested whatever the editor's own `context` says.
    const params = { position: toLspPosition(position), context: { includeDeclaration: true } }
    return placesIn(await requestForModel<Places>(model, 'references', { params, token }).catch(() => null))
  },
}

type Place = Location | LocationLink
type Places = Place | Place[] | null

/**
 * Brings all reply shapes to one list: null or undefined gives [], a single place gives [place],
 * and an array is flattened into its places.
 */
const placesIn = (reply: Places | undefined) => [reply ?? []].flat().map(placeOf)

/**
 * Only a LocationLink has `targetUri`; a plain Location has just a URI and a range, so it gets no
 * selection ranges.
 */
function placeOf(place: Place): monaco.languages.LocationLink {
  if (!('targetUri' in place))
    return { uri: uriOfPath(pathFromFileUri(place.uri)), range: toEditorRange(place.range) }
  const { targetUri, targetRange, targetSelectionRange, originSelectionRange } = place
  return {
    uri: uriOfPath(pathFromFileUri(targetUri)),
    range: toEditorRange(targetRange),
    targetSelectionRange: toEditorRange(targetSelectionRange),
    originSelectionRange: originSelectionRange && toEditorRange(originSelectionRange),
  }
}

export const symbols: monaco.languages.DocumentSymbolProvider = {
  async provideDocumentSymbols(model, token) {
    return readSymbols(await requestForModel(model, 'documentSymbol', { token }).catch(() => null)).map(
      symbolOf,
    )
  },
}

function symbolOf(symbol: EditorSymbol): monaco.languages.DocumentSymbol {
  // Replies may lack the optional fields. Without a `selectionRange`, the symbol's whole range is
  // used, and without `children` the recursion ends.
  const { name, detail = '', kind, range, selectionRange = range, children = [] } = symbol
  return {
    name,
    detail,
    kind: kind - 1, // the editor counts the same kinds from 0
    tags: [],
    range: toEditorRange(range),
    selectionRange: toEditorRange(selectionRange),
    children: children.map(symbolOf),
  }
}
