import { useEffect, useRef, useState } from 'react'
import { askedOf } from '../workerCalls'

/** A stretch of code in one colour. */
export interface Run {
  text: string
  /** For each theme its own. */
  color?: string
}

export interface ColourQuestion {
  text: string
  language: string
  /** The block that the text is a part of, and which one. */
  block: string
  part: number
}

const colour = askedOf<ColourQuestion, Run[]>(
  () => new Worker(new URL('./colour.worker.ts', import.meta.url), { type: 'module' }),
)

const NOTHING = { text: '', runs: [] as Run[] }

/** The code in its colours, as far as they are known yet. While it grows, what was coloured keeps its colours. */
export function useColours({ text, language, block, part }: ColourQuestion): Run[] {
  const [coloured, setColoured] = useState(NOTHING)
  const wanted = useRef<ColourQuestion>(undefined)
  const isAsking = useRef(false)
  useEffect(() => {
    if (!language) return
    wanted.current = { text, language, block, part }
    if (isAsking.current) return
    isAsking.current = true
    void (async () => {
      for (let asked: ColourQuestion | undefined; asked !== wanted.current;) {
        asked = wanted.current!
        const runs = await colour(asked).catch(() => []) // then it stays as it is
        if (runs.length > 0) setColoured({ text: asked.text, runs })
      }
      isAsking.current = false
    })()
  }, [text, language, block, part])
  if (!text.startsWith(coloured.text)) return [{ text }]
  return [...coloured.runs, { text: text.slice(coloured.text.length) }]
}
