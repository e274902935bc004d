import { readDocument } from '../../base/documents/readDocument'
import { entryAt } from '../../base/files/fileEntry'
import { readText } from '../../workspace/files/readText'

/**
 * The text of a document. A Word file that the program has made is read from its Markdown copy, which holds more, unless
 * the file is newer: then the user has changed it. A Markdown file stands for itself.
 */
export async function readAsWritten(path: string): Promise<string> {
  const copy = path.replace(/\.docx$/i, '.md')
  const copied = /\.md$/i.test(copy) ? entryAt(copy) : undefined
  if (!copied || (entryAt(path)?.mtimeMs ?? 0) > copied.mtimeMs) return readDocument(path)
  return (await readText(copy)).content
}
