import type { IndexedSymbol } from '../../../shared/language/projectIndex'

type Declaration = [kind: IndexedSymbol['kind'], pattern: RegExp]

/** What the scripts of most projects declare. */
const ofScripts: Declaration[] = [
  ['function', /^(?:export\s+)?(?:async\s+)?function\s+(\w+)/],
  ['class', /^(?:export\s+)?class\s+(\w+)/],
  ['interface', /^(?:export\s+)?interface\s+(\w+)/],
  ['type', /^(?:export\s+)?type\s+(\w+)\s*=/],
  ['enum', /^(?:export\s+)?enum\s+(\w+)/],
]

/** The first that fits a line counts, in whatever language it is written. */
const declarations: Declaration[] = [
  ...ofScripts,
  ['variable', /^(?:export\s+)?(?:const|let|var)\s+(\w+)\s*[:=]/],
  ['class', /^(?:export\s+)?(?:abstract\s+)?class\s+(\w+)/],
  ['function', /^def\s+(\w+)\s*\(/],
  ['function', /^func\s+(\w+)/],
  ['type', /^type\s+(\w+)\s+(struct|interface)\b/],
  ['function', /^fn\s+(\w+)/],
  ['type', /^struct\s+(\w+)/],
  ['interface', /^trait\s+(\w+)/],
  [
    'method',
    /^(?:public|private|protected|internal)?\s*(?:static\s+)?(?:async\s+)?(?:function\s+)?(\w+)\s*\(/,
  ],
]

/** What a text declares, one symbol a line. Calls and conditions on lines of their own pass for methods. */
export function findSymbols(text: string): IndexedSymbol[] {
  return text.split('\n').flatMap((line, at) => {
    for (const [kind, pattern] of declarations) {
      const name = pattern.exec(line)?.[1]
      if (name !== undefined) return { name, kind, startLine: at, endLine: at }
    }
    return []
  })
}

const anywhere = ofScripts.map(([, pattern]) => new RegExp(pattern, 'm'))

/** The first function, class, interface, type and enum. */
export function mainSymbolNames(text: string): string[] {
  return anywhere.flatMap((pattern) => pattern.exec(text)?.[1] ?? [])
}
