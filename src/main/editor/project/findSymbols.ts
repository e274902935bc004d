import type { IndexedSymbol } from '../../../shared/language/projectIndex'

type Declaration = [kind: IndexedSymbol['kind'], pattern: RegExp]

/** Declarations in JavaScript and TypeScript. */
const ofScripts: Declaration[] = [
  ['function', /^(?:export\s+)?(?:async\s+)?function\s+(\w+)/],
  ['class', /^(?:export\s+)?class\s+(\w+)/],
  ['interface', /^(?:export\s+)?interface\s+(\w+)/],
  ['type', /^(?:export\s+)?type\s+(\w+)\s*=/],
  ['enum', /^(?:export\s+)?enum\s+(\w+)/],
]

/** Declarations in all supported languages. The first pattern that matches a line is used. */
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

/** Returns the declared symbols, at most one per line. Some calls and conditions are mistaken for methods. */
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

/** Returns the names of the first function, class, interface, type and enum. */
export function mainSymbolNames(text: string): string[] {
  return anywhere.flatMap((pattern) => pattern.exec(text)?.[1] ?? [])
}
