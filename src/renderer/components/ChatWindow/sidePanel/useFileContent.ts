import { useEffect } from 'react'
import { messageOf } from '../../../../shared/result'
import { fileKindForName, mimeTypeForName } from '../../../fileTypes/fileTypes'
import { useOnDisk } from './useOnDisk'

const MB = 1_048_576
const LONGEST_TEXT = 2 * MB
const LARGEST_PICTURE = 30 * MB

type FileContent =
  | { kind: 'text'; text: string }
  | { kind: 'picture'; address: string }
  /** It can't be shown here, and sometimes a sentence says why. */
  | { kind: 'other'; reason?: string }

/** A file as it can be shown. */
export function useFileContent(path: string, name: string, conversationId: string): FileContent | undefined {
  const content = useOnDisk(path, conversationId, () =>
    read(path, name).catch((error: unknown): FileContent => ({ kind: 'other', reason: messageOf(error) })),
  )
  useEffect(() => {
    if (content?.kind === 'picture') return () => URL.revokeObjectURL(content.address)
  }, [content])
  return content
}

async function read(path: string, name: string): Promise<FileContent> {
  const type = mimeTypeForName(name)
  const isPicture = type.startsWith('image/')
  if (!isPicture && fileKindForName(name) === 'binary') return { kind: 'other' }
  const found = await hostApi.fsBridge.stat(path)
  if ('error' in found) return { kind: 'other', reason: found.error }
  if (found.size > (isPicture ? LARGEST_PICTURE : LONGEST_TEXT))
    return { kind: 'other', reason: '文件太大，这里不显示' }
  if (isPicture) {
    const bytes = await hostApi.fsBridge.readFile(path)
    if ('error' in bytes) return { kind: 'other', reason: bytes.error }
    return { kind: 'picture', address: URL.createObjectURL(new Blob([bytes.data as BlobPart], { type })) }
  }
  const text = await hostApi.workspace.readFile(path)
  if ('error' in text) return { kind: 'other', reason: text.error }
  return text.undecodable || text.content.includes('\0')
    ? { kind: 'other' }
    : { kind: 'text', text: text.content }
}
