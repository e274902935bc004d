import type { ChatAttachment } from '../../../../../shared/conversation'
import { fileExtensionOf, fileKindForName } from '../../../../fileTypes/fileTypes'
import { readPicture } from './readPicture'

const code = /\.(?:[jt]sx?|py|java|go|rs|rb|cpp|c|json|md|txt|csv|ya?ml)$/i

function kindOf({ name, type }: { name: string; type: string }): ChatAttachment['type'] {
  if (type.startsWith('image/') || fileKindForName(name) === 'image') return 'image'
  if (type === 'application/pdf' || fileExtensionOf(name) === 'pdf') return 'pdf'
  return code.test(name) ? 'code' : 'text'
}

/** Converts a file to an attachment: an image as a data URL, a text as a string, and any other file as its bytes. */
export async function toAttachment(file: File): Promise<ChatAttachment> {
  const { name, size } = file
  const kind = kindOf(file)
  const id = `f-${Date.now()}-${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`
  const picture = kind === 'image' ? await readPicture(file) : undefined
  if (picture) return { id, name, type: 'image', size: picture.size, content: await dataUrlOf(picture) }
  // An SVG drawing, or a format that browsers can't show: don't treat it as an image.
  const [type, data] = kind === 'image' ? (['text', file.slice()] as const) : ([kind, file] as const)
  const bytes = new Uint8Array(await file.arrayBuffer())
  const text = type === 'pdf' ? undefined : textIn(bytes)
  return {
    id,
    name,
    type,
    size,
    ...(text === undefined ? { base64: await dataUrlOf(data) } : { content: text }),
  }
}

/**
 * Decodes a text file as UTF-8, UTF-16 or GBK, which many Chinese files still use. Returns undefined for binary files.
 */
function textIn(bytes: Uint8Array): string | undefined {
  const [first = 0, second = 0] = bytes
  if (first === 0xff && second === 0xfe) return decode('utf-16le', bytes)
  if (first === 0xfe && second === 0xff) return decode('utf-16be', bytes)
  if (bytes.includes(0)) return undefined
  return decode('utf-8', bytes) ?? decode('gb18030', bytes)
}

function decode(encoding: string, bytes: Uint8Array): string | undefined {
  try {
    return new TextDecoder(encoding, { fatal: true }).decode(bytes)
  } catch {
    return undefined // the file has another encoding
  }
}

function dataUrlOf(file: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error ?? new Error('unreadable'))
    reader.readAsDataURL(file)
  })
}
