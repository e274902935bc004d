/*
 * Draws formulas with KaTeX, which is imported when a formula is first mounted and then kept in a
 * module variable that the formulas share. Until it is there, a formula appears as its source.
 */
import type { KatexOptions } from 'katex'
import { useEffect, useState } from 'react'

type Draw = (formula: string, options: KatexOptions) => string

let draw: Draw | undefined

async function load(): Promise<Draw> {
  const [{ default: katex }] = await Promise.all([import('katex'), import('katex/dist/katex.min.css')])
  return (draw = katex.renderToString)
}

interface FormulaProps {
  text: string
  isDisplay: boolean
}

/** Renders a formula. KaTeX is loaded with the first one. */
export function Formula({ text, isDisplay }: FormulaProps) {
  // The value isn't read. Setting it only causes another render, which then finds `draw` set.
  const [, setLoaded] = useState(draw !== undefined)
  useEffect(() => {
    if (!draw)
      load().then(
        () => setLoaded(true),
        () => {},
      ) // the formula's source stays visible
  }, [])
  if (!draw) return <code>{text}</code>
  const html = draw(text, { displayMode: isDisplay, throwOnError: false, strict: false, trust: false })
  return (
    <span className={isDisplay ? 'markdown-formula' : undefined} dangerouslySetInnerHTML={{ __html: html }} />
  )
}
