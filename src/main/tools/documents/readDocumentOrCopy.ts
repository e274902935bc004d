import { readDocument } from '../../base/documents/readDocument'
import { entryAt } from '../../base/files/fileEntry'
import { readText } from '../../workspace/files/readText'

/**
 * Returns the text of a document. If the program has created a Word file, its Markdown copy is read instead, because
 * that contains more. If the Word file is newer than the copy, the user has changed it, and the file itself is read.
 */
export async function readDocumentOrCopy(path: string): Promise<string> {
  const copy = path.replace(/\.docx$/i, '.md')
  const copied = /\.md$/i.test(copy) ? entryAt(copy) : undefined
  if (!copied || (entryAt(path)?.mtimeMs ?? 0) > copied.mtimeMs) return readDocument(path)
  return (await readText(copy)).content
}
