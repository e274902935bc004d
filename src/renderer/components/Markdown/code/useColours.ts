import { useEffect, useRef, useState } from 'react'
import { keepLatest } from '../../../../shared/keepLatest'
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

interface Coloured {
  text: string
  runs: Run[]
}

/** For code that scrolls back into view: it would else be without colours for a moment. */
const latest = new Map<string, Coloured>()
const MAX_KEPT = 500

const keyOf = ({ text, language, part }: ColourQuestion) => `${language} ${part} ${text}`

/** The code in its colours, as far as they are known yet. While it grows, what was coloured keeps its colours. */
export function useColours(question: ColourQuestion): Run[] {
  const { text, language, block, part } = question
  const [coloured, setColoured] = useState<Coloured>(
    () => latest.get(keyOf(question)) ?? { text: '', runs: [] },
  )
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
        if (runs.length === 0) continue
        const answer = { text: asked.text, runs }
        setColoured(answer)
        keepLatest(latest, keyOf(asked), answer, MAX_KEPT)
      }
      isAsking.current = false
    })()
  }, [text, language, block, part])
  if (!text.startsWith(coloured.text)) return [{ text }]
  return [...coloured.runs, { text: text.slice(coloured.text.length) }]
}
