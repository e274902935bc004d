import { TextDecoder } from 'node:util'
import type { Response } from 'undici'
import { TIMED_OUT, withTimeout } from '../../base/processes/withTimeout'

/** Silence and time after which an answer that goes on for ever counts as long enough. */
const longestSilenceMs = 15_000
const longestReadingMs = 60_000

/** Reads an answer's text up to a length. `truncated`: there was, or may have been, more. */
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
  const end = Date.now() + longestReadingMs
  let text = ''
  try {
    while (text.length <= longest) {
      const part = await withTimeout(reader.read(), Math.min(longestSilenceMs, end - Date.now()))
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
    return new TextDecoder() // a name that nobody knows
  }
}
