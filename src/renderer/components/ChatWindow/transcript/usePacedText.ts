import { useEffect, useState } from 'react'

const MOST_AT_ONCE = 500

/**
 * A growing text, of which each frame draws only so much more. What piled up while the page was busy would else make
 * the next frame longer still.
 */
export function usePacedText(text: string): string {
  const [paced, setPaced] = useState({ text, end: text.length })
  if (paced.text !== text) setPaced(further(paced.end, text))
  useEffect(() => {
    if (paced.end === paced.text.length) return undefined
    const frame = requestAnimationFrame(() => setPaced(further(paced.end, paced.text)))
    return () => cancelAnimationFrame(frame)
  }, [paced])
  return text.slice(0, paced.end)
}

/** A hidden page draws no frames. */
const further = (end: number, text: string) => ({
  text,
  end: document.hidden ? text.length : Math.min(text.length, end + MOST_AT_ONCE),
})
