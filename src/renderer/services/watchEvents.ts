import type { Unsubscribe } from '../../shared/result'
import { authorizedFetch } from './serverApi'

/**
 * Calls `onEvent` with the JSON data of each server-sent
 * event of this name, until the stream ends or is stopped.
 */
export function watchEvents<Data>(
  url: string,
  eventName: string,
  onEvent: (data: Data) => void,
): Unsubscribe {
  const abort = new AbortController()
  void readEvents(url, eventName, onEvent, abort.signal).catch(() => {}) // a failed stream ends silently
  return () => abort.abort()
}

async function readEvents<Data>(
  url: string,
  eventName: string,
  onEvent: (data: Data) => void,
  signal: AbortSignal,
): Promise<void> {
  const response = await authorizedFetch(url, { signal })
  if (!response.ok || !response.body) return
  const reader = response.body.pipeThrough(new TextDecoderStream()).getReader()
  let rest = ''
  let current = ''
  while (true) {
    const { done, value } = await reader.read()
    if (done || signal.aborted) return
    const lines = (rest + value).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines.map((text) => text.trim())) {
      if (line === '') current = ''
      else if (line.startsWith('event:')) current = line.slice(6).trim()
      else if (line.startsWith('data:') && current === eventName) deliver(line.slice(5), onEvent)
    }
  }
}

function deliver<Data>(text: string, onEvent: (data: Data) => void): void {
  let data: Data
  try {
    data = JSON.parse(text) as Data
  } catch {
    return // skip invalid JSON
  }
  onEvent(data)
}
