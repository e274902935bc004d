import type { ChatRequestMessage, AttachedFile } from '../../../../shared/hostApi/chat'
import { isReadableDocument } from '../../../../shared/isReadableDocument'
import { readDocumentBytes } from '../../../base/documents/readDocument'
import { reviewsIn, withReviews } from '../../../base/documents/reviews'
import { picturePagesIn, readPages } from '../../../base/documents/readPages'

type Block = { type: 'text'; text: string } | { type: 'image_url'; image_url: { url: string } }

export interface Message {
  role: ChatRequestMessage['role']
  content: string | Block[]
}

export function readFiles(value: unknown): AttachedFile[] {
  return Array.isArray(value) ? value.filter(isFile) : []
}

/** Adds files to the newest question: images as such, documents as text, other files only by name. */
export async function attachFiles(messages: unknown, files: readonly AttachedFile[]): Promise<Message[]> {
  const all = Array.isArray(messages) ? (messages as Message[]) : []
  const at = all.findLastIndex(({ role }) => role === 'user')
  const asked = all[at]
  return asked && files.length > 0 ? all.with(at, await withFiles(asked, files)) : all
}

/**
 * Adds the files of each message to its content.
 * @param seesPages whether the model supports images and can be sent the pages of a scanned PDF
 */
export const withOwnFiles = (
  messages: readonly ChatRequestMessage[],
  seesPages = false,
): Promise<Message[]> =>
  Promise.all(
    messages.map(({ role, content, files }) => withFiles({ role, content }, readFiles(files), seesPages)),
  )

async function withFiles(
  message: Message,
  files: readonly AttachedFile[],
  seesPages = false,
): Promise<Message> {
  const pages = seesPages ? (await Promise.all(files.map(scannedPages))).flat() : []
  const pictures = [...files.filter(isPicture).map(({ base64 }) => base64), ...pages].map((url) => ({
    type: 'image_url' as const,
    image_url: { url },
  }))
  const others = files.filter((file) => !isPicture(file))
  const heading = `\n用户上传了 ${others.length} 个文件，内容如下：\n`
  const texts = others.length > 0 ? heading + (await Promise.all(others.map(describeFile))).join('') : ''
  const { content } = message
  // Many models without image support only accept content as plain text.
  if (pictures.length === 0 && typeof content === 'string') return { ...message, content: content + texts }
  const own: Block[] = typeof content === 'string' ? [{ type: 'text', text: content }] : content
  return {
    ...message,
    content: [...own, ...(texts ? [{ type: 'text' as const, text: texts }] : []), ...pictures],
  }
}

function isPicture({ base64 }: AttachedFile): boolean {
  return base64.startsWith('data:image/')
}

async function describeFile(file: AttachedFile): Promise<string> {
  return `\n=== 文件: ${file.name} ===\n${(await textOfFile(file)) ?? '（二进制/无法读取内容）'}\n`
}

/** The maximum length of a document's text, because models can't read a whole book at once. */
const maxDocumentLength = 100_000

const bytesOf = ({ base64 }: AttachedFile) => Buffer.from(base64.slice(base64.indexOf(',') + 1), 'base64')

/** Returns the scanned pages of a PDF as data URIs. */
async function scannedPages(file: AttachedFile): Promise<string[]> {
  const { name } = file
  if (!/\.pdf$/i.test(name)) return []
  const bytes = new Uint8Array(bytesOf(file))
  const { pages } = picturePagesIn(await readDocumentBytes(name, bytes).catch(() => ''))
  const drawn = await readPages({ name, bytes, pages })
  return drawn.map(({ png }) => `data:image/png;base64,${Buffer.from(png).toString('base64')}`)
}

async function textOfFile(file: AttachedFile): Promise<string | undefined> {
  const { name } = file
  const bytes = bytesOf(file)
  if (isReadableDocument(name)) {
    const text = await readDocumentBytes(name, new Uint8Array(bytes)).catch(
      (error: Error) => `（${error.message}）`,
    )
    const left = text.length - maxDocumentLength
    if (left <= 0) return text
    const cut = `${text.slice(0, maxDocumentLength)}\n（后面还有 ${left} 字，这里没有附上）`
    return withReviews(cut, reviewsIn(text))
  }
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes)
    return text.includes('\0') ? undefined : text
  } catch {
    return undefined
  }
}

function isFile(value: unknown): value is AttachedFile {
  const file = value as Partial<AttachedFile> | null
  return typeof file?.name === 'string' && typeof file.base64 === 'string'
}
