/*
 * Turns one file on disk into an index entry: its language by extension, its symbols by line
 * patterns, and a hash of its text. The folder worker calls it for whole batches, ProjectIndexer
 * for single files, where an equal hash keeps the known entry.
 */
import { readFile, stat } from 'node:fs/promises'
import { extname } from 'node:path'
import type { IndexedFile } from '../../../shared/language/projectIndex'
import { findSymbols } from './findSymbols'

const LANGUAGES = new Map([
  ['.ts', 'typescript'],
  ['.tsx', 'typescriptreact'],
  ['.js', 'javascript'],
  ['.jsx', 'javascriptreact'],
  ['.py', 'python'],
  ['.go', 'go'],
  ['.rs', 'rust'],
  ['.java', 'java'],
  ['.cpp', 'cpp'],
  ['.c', 'c'],
  ['.rb', 'ruby'],
  ['.php', 'php'],
])

/** Larger files usually contain data, not code. */
const MOST_BYTES = 10_000_000

export const languageOf = (path: string): string => LANGUAGES.get(extname(path).toLowerCase()) ?? 'plaintext'

/** Returns undefined if the path isn't a file or can't be read. */
export async function indexFile(filePath: string): Promise<IndexedFile | undefined> {
  try {
    const entry = await stat(filePath)
    if (!entry.isFile() || entry.size > MOST_BYTES) return undefined
    const text = await readFile(filePath, 'utf8')
    return {
      filePath,
      language: languageOf(filePath),
      symbols: findSymbols(text),
      lastIndexed: Date.now(),
      contentHash: hashOf(text),
    }
  } catch {
    return undefined
  }
}

/**
 * Math.imul and | 0 wrap the hash to a signed 32-bit integer at each step, so it may be negative.
 * For "ab" it is 97 * 31 + 98 = 3105, returned as "2e9".
 */
function hashOf(text: string): string {
  let hash = 0
  for (let at = 0; at < text.length; at++) hash = (Math.imul(hash, 31) + text.charCodeAt(at)) | 0
  return hash.toString(36)
}
