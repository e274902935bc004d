import type { DocumentSymbol, Position, Range, SymbolInformation } from 'vscode-languageserver-protocol'
import { fileUriForPath } from '../../../shared/language/fileUri'
import { askPrivateServer } from './askPrivateServer'

/** The range of a symbol in a text, as string indexes. */
interface SymbolRange {
  startByte: number
  endByte: number
  /** The number of declarations with this name in the file. The range is that of the first one. */
  declarations: number
}

type Listed = Partial<DocumentSymbol & SymbolInformation>

/** A server that has just started may have to load the project first. */
const answerMs = 45_000

/** Returns the range of a function, class or method in a text; undefined if no server finds it. */
export function findSymbolRangeByLsp(
  path: string,
  text: string,
  symbolName: string,
): Promise<SymbolRange | undefined> {
  return askPrivateServer({ path, text }, async (session) => {
    const textDocument = { uri: fileUriForPath(path) }
    const reply = await session.request('textDocument/documentSymbol', { textDocument }, answerMs)
    const ranges = Array.isArray(reply) ? collectSymbolRanges(reply as Listed[], symbolName) : []
    const [first] = ranges
    if (!first) return undefined
    return {
      startByte: offsetOfPosition(text, first.start),
      endByte: offsetOfPosition(text, first.end),
      declarations: ranges.length,
    }
  })
}

function collectSymbolRanges(symbols: Listed[], name: string): Range[] {
  return symbols.flatMap((symbol) => {
    const range = symbol.name === name ? (symbol.range ?? symbol.location?.range) : undefined
    return [...(range ? [range] : []), ...collectSymbolRanges(symbol.children ?? [], name)]
  })
}

function offsetOfPosition(text: string, { line, character }: Position): number {
  let start = 0
  for (let passed = 0; passed < line; passed++) {
    const end = text.indexOf('\n', start)
    if (end < 0) return text.length
    start = end + 1
  }
  return start + character
}
