/*
 * Turns a language server's replies on completion, hover and symbols into one plain shape per
 * question, so that callers need not tell the protocol's variants apart. The functions keep no
 * state and call no server. Hover contents go through a helper that yields a list of blocks, and
 * symbols are read recursively.
 */
import type {
  CompletionItem,
  DocumentSymbol,
  Hover,
  MarkedString,
  MarkupContent,
  Range,
  SymbolInformation,
  SymbolKind,
} from 'vscode-languageserver-protocol'

// Servers answer the same question in several forms; these read each of them into one.

export function readCompletion(item: CompletionItem) {
  const { label, kind, detail, documentation, filterText, sortText, textEdit } = item
  const { commitCharacters, additionalTextEdits } = item
  return {
    label,
    kind,
    detail,
    documentation: typeof documentation === 'object' ? documentation.value : documentation,
    insertText: textEdit?.newText ?? item.insertText ?? label, // what goes into the range belongs to it
    insertTextFormat: item.insertTextFormat ?? 1,
    filterText,
    sortText,
    range: textEdit && 'range' in textEdit ? textEdit.range : undefined,
    commitCharacters,
    additionalTextEdits,
  }
}

interface HoverText {
  kind: 'markdown' | 'plaintext'
  value: string
}

export function readHover(reply: unknown): { contents: HoverText[]; range?: Range } | null {
  const hover = reply as Hover | null | undefined
  if (!hover) return null
  // A lone content becomes a list of one. Contents without text drop out here, so the list can be
  // empty although the hover is not null.
  const contents = [hover.contents].flat().flatMap(readHoverText)
  return { contents, range: hover.range }
}

function readHoverText(text: MarkupContent | MarkedString): HoverText[] {
  if (typeof text === 'string') return [{ kind: 'markdown', value: text }]
  if ('kind' in text)
    return [{ kind: text.kind === 'markdown' ? 'markdown' : 'plaintext', value: text.value }]
  const { language, value } = text
  // With language "ts" and value "let a" this gives a Markdown code block marked ts; if either is
  // empty, no block at all.
  return language && value ? [{ kind: 'markdown', value: `\`\`\`${language}\n${value}\n\`\`\`` }] : []
}

export interface CodeSymbol {
  name: string
  kind: SymbolKind
  detail?: string
  range: Range
  selectionRange?: Range
  children?: CodeSymbol[]
}

export function readSymbols(reply: unknown): CodeSymbol[] {
  // Any reply but an array, null included, counts as no symbols. The flat form has its range under
  // `location`, the nested one on the symbol itself.
  const symbols = Array.isArray(reply) ? (reply as (Partial<SymbolInformation> & DocumentSymbol)[]) : []
  return symbols.map((symbol) => ({
    name: symbol.name,
    kind: symbol.kind,
    detail: symbol.detail,
    range: symbol.range ?? symbol.location?.range,
    selectionRange: symbol.selectionRange,
    children: symbol.children && readSymbols(symbol.children),
  }))
}
