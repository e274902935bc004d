import { TextDecoder } from 'node:util'
import type { Response } from 'undici'
import { TIMED_OUT, withTimeout } from '../../base/processes/withTimeout'

/** Limits for responses that never end. The text received until then is returned. */
const maxSilenceMs = 15_000
const maxReadingMs = 60_000

/** Reads the text of a response up to a maximum length. `truncated` is true if there was or could have been more. */
export async function readText(
  { body, headers }: Response,
  longest: number,
  signal: AbortSignal | undefined,
): Promise<{ text: string; truncated: boolean }> {
  if (!body) return { text: '', truncated: false }
  const reader = body.getReader()
  const stop = () => void reader.cancel().catch(() => {})
  signal?.addEventListener('abort', stop)
  const type = headers.get('content-type') ?? ''
  const charset = charsetIn(type)
  const isPage = !charset && /html/i.test(type)
  let decoder = isPage ? undefined : decoderFor(charset)
  /** The first bytes of a page that may name its encoding itself. */
  let start = Buffer.alloc(0)
  const decode = (bytes?: Uint8Array) => {
    if (decoder) return decoder.decode(bytes, { stream: bytes !== undefined })
    if (bytes) start = Buffer.concat([start, bytes])
    if (bytes && start.length < declarationLength) return ''
    decoder = decoderFor(charsetIn(start.toString('latin1', 0, declarationLength)))
    return decoder.decode(start, { stream: bytes !== undefined })
  }
  const end = Date.now() + maxReadingMs
  let text = ''
  try {
    while (text.length <= longest) {
      const part = await withTimeout(reader.read(), Math.min(maxSilenceMs, end - Date.now()))
      signal?.throwIfAborted()
      if (part === TIMED_OUT) return { text: decoder ? text : decode(), truncated: true }
      if (part.done) return { text: text + decode(), truncated: false }
      text += decode(part.value)
    }
    return { text: text.slice(0, longest), truncated: true }
  } finally {
    signal?.removeEventListener('abort', stop)
    stop()
  }
}

/** Pages have to name their encoding within this many bytes. */
const declarationLength = 1024

const charsetIn = (text: string): string | undefined => /charset\s*=\s*["']?([\w-]+)/i.exec(text)?.[1]

function decoderFor(charset = 'utf-8'): TextDecoder {
  try {
    return new TextDecoder(charset)
  } catch {
    return new TextDecoder() // an unknown encoding
  }
}
