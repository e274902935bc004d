import { sep } from 'node:path'
import { readDocument } from '../../base/documents/readDocument'
import { entryAt } from '../../base/files/fileEntry'
import { readText } from '../../workspace/files/readText'
import { outputFolderName } from '../../workspace/folders/skippedFolders'
import { documentMarkdown } from './documentMarkdown'

/**
 * Returns the text of a document or Markdown file as Markdown. The Word files in output folders have a Markdown copy,
 * which is read instead, because it also contains pictures and diagrams. If the Word file is newer than its copy, it
 * was changed, and is read itself.
 */
export async function readDocumentOrCopy(path: string): Promise<string> {
  if (/\.md$/i.test(path)) return (await readText(path)).content
  const copy = path.replace(/\.docx$/i, '.md')
  const isCopied = copy !== path && path.split(sep).includes(outputFolderName)
  const copied = isCopied ? entryAt(copy) : undefined
  if (!copied || (entryAt(path)?.mtimeMs ?? 0) > copied.mtimeMs)
    return documentMarkdown(await readDocument(path, 'text'))
  return (await readText(copy)).content
}
