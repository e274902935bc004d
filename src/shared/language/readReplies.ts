/*
 * Turns the untyped replies of language servers into the shapes that the editor uses. The casts
 * check nothing at run time, so each function tells the formats apart by the fields that are
 * present. A missing reply becomes an empty list for completions, references and symbols, but null
 * for hovers, definitions and edits.
 */
import type {
  CompletionItem,
  CompletionList,
  DocumentSymbol,
  Hover,
  Location,
  LocationLink,
  MarkedString,
  MarkupContent,
  SymbolInformation,
  TextEdit,
} from 'vscode-languageserver-protocol'
import type { EditorCompletion, EditorCompletions, EditorHover, EditorSymbol } from '../hostApi/editor'

// Language servers can answer the same request in several formats. These functions convert each of them into one.

const listOf = <Item>(reply: unknown): Item[] => (Array.isArray(reply) ? (reply as Item[]) : [])

export function readCompletions(reply: unknown): EditorCompletions {
  // A bare array has no `items`, so the reply itself is used as the list and counts as complete.
  const list = reply as Partial<CompletionList> | null | undefined
  const items = listOf<CompletionItem>(list?.items ?? reply)
  return { isIncomplete: list?.isIncomplete ?? false, items: items.map(readCompletion) }
}

/**
 * An edit may carry separate insert and replace ranges in place of `range`. Its text is still used
 * then, but the range stays undefined.
 */
export function readCompletion(item: CompletionItem): EditorCompletion {
  const { label, kind, detail, documentation, filterText, sortText, textEdit } = item
  const { commitCharacters, additionalTextEdits } = item
  return {
    label,
    kind,
    detail,
    documentation: typeof documentation === 'object' ? documentation.value : documentation,
    insertText: textEdit?.newText ?? item.insertText ?? label, // the range is only valid for the text of its edit
    insertTextFormat: item.insertTextFormat ?? 1,
    filterText,
    sortText,
    range: textEdit && 'range' in textEdit ? textEdit.range : undefined,
    commitCharacters,
    additionalTextEdits,
  }
}

export function readHover(reply: unknown): EditorHover | null {
  const hover = reply as Hover | null | undefined
  if (!hover) return null
  // Wrapping and flattening lets a single content and an array of contents take the same path.
  const contents = [hover.contents].flat().flatMap(readHoverText)
  return { contents, range: hover.range }
}

function readHoverText(text: MarkupContent | MarkedString): EditorHover['contents'] {
  if (typeof text === 'string') return [{ kind: 'markdown', value: text }]
  if ('kind' in text)
    return [{ kind: text.kind === 'markdown' ? 'markdown' : 'plaintext', value: text.value }]
  const { language, value } = text
  // A block without a language or text yields an empty array, which flatMap removes.
  return language && value ? [{ kind: 'markdown', value: `\`\`\`${language}\n${value}\n\`\`\`` }] : []
}

export function readDefinition(reply: unknown): Location | Location[] | null {
  if (!reply) return null
  return Array.isArray(reply) ? reply.map(readLocation) : readLocation(reply as Location)
}

function readLocation(place: Location | LocationLink): Location {
  // Only links have `targetUri`. Their full target range is preferred, and the selection range is
  // the fallback.
  return 'targetUri' in place
    ? { uri: place.targetUri, range: place.targetRange ?? place.targetSelectionRange }
    : { uri: place.uri, range: place.range }
}

export function readReferences(reply: unknown): Location[] {
  return listOf<Location>(reply).map(readLocation)
}

/** Returns null when the server has not answered; an empty list means that nothing needs to change. */
export function readEdits(reply: unknown): TextEdit[] | null {
  return Array.isArray(reply) ? reply.map(({ range, newText }: TextEdit) => ({ range, newText })) : null
}

/**
 * Nested symbols have their own `range`, flat ones only that of their `location`. Children are
 * converted recursively, and stay undefined where the server sent none.
 */
export function readSymbols(reply: unknown): EditorSymbol[] {
  return listOf<Partial<SymbolInformation> & DocumentSymbol>(reply).map((symbol) => ({
    name: symbol.name,
    kind: symbol.kind,
    detail: symbol.detail,
    range: symbol.range ?? symbol.location?.range,
    selectionRange: symbol.selectionRange,
    children: symbol.children && readSymbols(symbol.children),
  }))
}
