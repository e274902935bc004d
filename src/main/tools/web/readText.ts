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
  const decoder = decoderFor(headers.get('content-type'))
  const end = Date.now() + maxReadingMs
  let text = ''
  try {
    while (text.length <= longest) {
      const part = await withTimeout(reader.read(), Math.min(maxSilenceMs, end - Date.now()))
      signal?.throwIfAborted()
      if (part === TIMED_OUT) return { text, truncated: true }
      if (part.done) return { text: text + decoder.decode(), truncated: false }
      text += decoder.decode(part.value, { stream: true })
    }
    return { text: text.slice(0, longest), truncated: true }
  } finally {
    signal?.removeEventListener('abort', stop)
    stop()
  }
}

function decoderFor(contentType: string | null): TextDecoder {
  const charset = /charset=["']?([\w-]+)/i.exec(contentType ?? '')?.[1] ?? 'utf-8'
  try {
    return new TextDecoder(charset)
  } catch {
    return new TextDecoder() // an unknown encoding
  }
}
