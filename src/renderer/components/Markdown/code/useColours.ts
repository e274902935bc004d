import { useEffect, useRef, useState } from 'react'
import { keepLatest } from '../../../../shared/keepLatest'
import { createWorkerClient } from '../workerCalls'

/** A piece of code in one colour. */
export interface Run {
  text: string
  /** A CSS colour with variants for light and dark themes. */
  color?: string
}

export interface ColourRequest {
  text: string
  language: string
  /** The id of the block, and the index of the part in it. */
  block: string
  part: number
}

const colour = createWorkerClient<ColourRequest, Run[]>(
  () => new Worker(new URL('./colour.worker.ts', import.meta.url), { type: 'module' }),
)

interface Coloured {
  text: string
  runs: Run[]
}

/** Caches coloured code, so that it has its colours at once when it scrolls back into view. */
const latest = new Map<string, Coloured>()
const MAX_KEPT = 500

const keyOf = ({ text, language, part }: ColourRequest) => `${language} ${part} ${text}`

/** Returns the code in its colours. While it grows or loads, the rest has no colours yet. */
export function useColours(request: ColourRequest): Run[] {
  const { text, language, block, part } = request
  const [coloured, setColoured] = useState<Coloured>(
    () => latest.get(keyOf(request)) ?? { text: '', runs: [] },
  )
  const wanted = useRef<ColourRequest>(undefined)
  const isAsking = useRef(false)
  useEffect(() => {
    if (!language) return
    wanted.current = { text, language, block, part }
    if (isAsking.current) return
    isAsking.current = true
    void (async () => {
      for (let sent: ColourRequest | undefined; sent !== wanted.current;) {
        sent = wanted.current!
        const runs = await colour(sent).catch(() => []) // the code keeps its current colours
        if (runs.length === 0) continue
        const result = { text: sent.text, runs }
        setColoured(result)
        keepLatest(latest, keyOf(sent), result, MAX_KEPT)
      }
      isAsking.current = false
    })()
  }, [text, language, block, part])
  if (!text.startsWith(coloured.text)) return [{ text }]
  return [...coloured.runs, { text: text.slice(coloured.text.length) }]
}
