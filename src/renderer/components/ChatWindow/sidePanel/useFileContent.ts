/*
 * Turns a file into something that the side panel can draw, or into a reason why it can't. `read`
 * picks the method from the file's name and reports the host's errors as ordinary content. The
 * hook runs it through `useOnDisk`, which repeats it when files change, and owns the object URLs
 * that it creates.
 */
import { useEffect } from 'react'
import { isReadableDocument } from '../../../../shared/isReadableDocument'
import { messageOf } from '../../../../shared/result'
import { isWholeText } from '../../../../shared/text/isWholeText'
import { fileKindForName, mimeTypeForName } from '../../../fileTypes/fileTypes'
import { useOnDisk } from './useOnDisk'

const MB = 1_048_576
const MAX_TEXT_LENGTH = 2 * MB
const MAX_PREVIEW_BYTES = 30 * MB
/** The maximum number of characters. Rendering the tables of a large workbook would block the page. */
const MAX_DOCUMENT_LENGTH = 40_000

type FileContent =
  | { kind: 'text'; text: string }
  /** The content of a workbook or presentation as Markdown. */
  | { kind: 'document'; text: string }
  | { kind: 'pages'; address: string }
  | { kind: 'picture'; address: string }
  /** The file can't be shown here. `reason` may explain why. */
  | { kind: 'other'; reason?: string }

/** Returns a file's content in a form that can be shown. */
export function useFileContent(path: string, name: string, conversationId: string): FileContent | undefined {
  // `useOnDisk` doesn't catch a rejected read. Without this conversion, the old content would stay
  // on screen and the error would never be shown.
  const content = useOnDisk(path, conversationId, () =>
    read(path, name).catch((error: unknown): FileContent => ({ kind: 'other', reason: messageOf(error) })),
  )
  // An object URL keeps its bytes in memory until it is revoked, and a reread creates another one.
  // The cleanup releases the old one when the content is replaced or the component is unmounted.
  useEffect(() => {
    if (content && 'address' in content) return () => URL.revokeObjectURL(content.address)
  }, [content])
  return content
}

async function read(path: string, name: string): Promise<FileContent> {
  const type = mimeTypeForName(name)
  const drawnAs = drawnByBrowser(type)
  // This comes before the test for binary files, which would otherwise turn away a document whose
  // kind is binary before it could be converted.
  if (!drawnAs && isReadableDocument(name)) return readDocument(path)
  if (!drawnAs && fileKindForName(name) === 'binary') return { kind: 'other' }
  const found = await hostApi.fsBridge.stat(path)
  if ('error' in found) return { kind: 'other', reason: found.error }
  // The size is checked before anything is loaded. The limits are inclusive: a text file of
  // 2,097,152 bytes is still read, and one byte more is refused.
  if (found.size > (drawnAs ? MAX_PREVIEW_BYTES : MAX_TEXT_LENGTH))
    return { kind: 'other', reason: '文件太大，这里不显示' }
  if (drawnAs) {
    const bytes = await hostApi.fsBridge.readFile(path)
    if ('error' in bytes) return { kind: 'other', reason: bytes.error }
    return { kind: drawnAs, address: URL.createObjectURL(new Blob([bytes.data as BlobPart], { type })) }
  }
  const text = await hostApi.workspace.readFile(path)
  if ('error' in text) return { kind: 'other', reason: text.error }
  return isWholeText(text) ? { kind: 'text', text: text.content } : { kind: 'other' }
}

function drawnByBrowser(type: string): 'picture' | 'pages' | undefined {
  if (type === 'application/pdf') return 'pages'
  return type.startsWith('image/') ? 'picture' : undefined
}

/**
 * Documents skip the size check in `read`. Their limit applies to the length of the converted text
 * instead.
 */
async function readDocument(path: string): Promise<FileContent> {
  const read = await hostApi.artifact.readText(path)
  if (!read.success) return { kind: 'other', reason: read.error }
  const { data } = read
  if (data.length <= MAX_DOCUMENT_LENGTH) return { kind: 'document', text: data }
  const end = data.lastIndexOf('\n', MAX_DOCUMENT_LENGTH)
  return { kind: 'document', text: `${data.slice(0, end)}\n\n*后面还有内容，请打开文件查看。*` }
}
