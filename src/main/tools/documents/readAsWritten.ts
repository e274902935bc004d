import { readFile } from 'node:fs/promises'
import { readDocument } from '../../base/documents/readDocument'
import { entryAt } from '../../base/files/fileEntry'

/**
 * The text of a document. A Word file that the program has made is read from its Markdown copy, which holds more, unless
 * the file is newer: then the user has changed it.
 */
export async function readAsWritten(path: string): Promise<string> {
  const copy = path.replace(/\.docx$/i, '.md')
  const copied = copy === path ? undefined : entryAt(copy)
  if (!copied || (entryAt(path)?.mtimeMs ?? 0) > copied.mtimeMs) return readDocument(path)
  return readFile(copy, 'utf8')
}
