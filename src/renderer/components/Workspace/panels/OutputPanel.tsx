/*
 * Shows the lines of the output store as one block of text, with an empty span behind them as the
 * target for scrolling.
 */
import { useEffect, useRef } from 'react'
import { useOutput } from './output'
import './panels.css'

export function OutputPanel() {
  const lines = useOutput(({ lines }) => lines)
  const end = useRef<HTMLSpanElement>(null)
  // Without a dependency list it runs after every render; while there are no lines, the ref is
  // null and nothing scrolls.
  useEffect(() => {
    end.current?.scrollIntoView({ behavior: 'smooth', block: 'nearest' }) // answers a promise in new browsers
  })
  if (lines.length === 0) return <p className="panel-empty">尚无输出</p>
  return (
    <pre className="output-panel" tabIndex={0} aria-label="输出">
      {lines.join('\n')}
      <span ref={end} />
    </pre>
  )
}
