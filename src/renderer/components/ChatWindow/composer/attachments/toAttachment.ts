import type { ChatAttachment } from '../../../../../shared/conversation'

const image = /\.(?:png|jpe?g|gif|webp|bmp|svg|ico)$/i
const code = /\.(?:[jt]sx?|py|java|go|rs|rb|cpp|c|json|md|txt|csv|ya?ml)$/i

export function kindOf({ name, type }: { name: string; type: string }): ChatAttachment['type'] {
  if (type.startsWith('image/') || image.test(name)) return 'image'
  if (type === 'application/pdf' || /\.pdf$/i.test(name)) return 'pdf'
  return code.test(name) ? 'code' : 'text'
}

/** Keeps a file once: an image as a data address, a text as it reads, all else as its bytes. */
export async function toAttachment(file: File): Promise<ChatAttachment> {
  const { name, size } = file
  const type = kindOf(file)
  const id = `f-${Date.now()}-${Math.random().toString(36).slice(2, 6).padEnd(4, '0')}`
  const bytes = new Uint8Array(await file.arrayBuffer())
  if (type === 'image') return { id, name, type, size, content: await dataAddressOf(file) }
  const text = type === 'pdf' ? undefined : textIn(bytes)
  return {
    id,
    name,
    type,
    size,
    ...(text === undefined ? { base64: await dataAddressOf(file) } : { content: text }),
  }
}

/** Nothing for what is no text. Many Chinese files are still written in the former encoding. */
export function textIn(bytes: Uint8Array): string | undefined {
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
    return undefined // written otherwise
  }
}

function dataAddressOf(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(String(reader.result))
    reader.onerror = () => reject(reader.error ?? new Error('unreadable'))
    reader.readAsDataURL(file)
  })
}
