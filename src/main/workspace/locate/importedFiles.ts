import { dirname, resolve } from 'node:path'
import { isFile } from '../../base/files/fileEntry'

const relativeImport = /(?:\bfrom|\bimport|\brequire)\s*\(?\s*["'](\.[^"'\n]*)["']/g
const extensions = ['.ts', '.tsx', '.js', '.jsx', '.mts', '.mjs', '.cts', '.cjs', '.vue']
const endings = [...extensions, ...extensions.map((extension) => `/index${extension}`)]

/** Returns the files that a source file imports by relative paths, without duplicates. */
export function importedFiles(path: string, text: string): string[] {
  const found = [...text.matchAll(relativeImport)].flatMap(([, specifier = '']) => {
    const target = resolve(dirname(path), specifier)
    const bare = target.replace(/\.[cm]?jsx?$/, '') // in TypeScript "./x.js" may mean x.ts
    return [target, ...endings.flatMap((ending) => [target + ending, bare + ending])].find(isFile) ?? []
  })
  return [...new Set(found)]
}
