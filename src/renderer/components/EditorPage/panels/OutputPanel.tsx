/*
 * Shows the collected output as one block of text that follows its end unless the user has
 * scrolled up, or a note while there is none.
 */
import { useOutput } from './output'
import { useStickToEnd } from './useStickToEnd'
import './panels.css'

export function OutputPanel() {
  const lines = useOutput(({ lines }) => lines)
  const place = useStickToEnd<HTMLPreElement>(lines)
  if (lines.length === 0) return <p className="panel-empty">尚无输出</p>
  return (
    <pre {...place} className="output-panel" tabIndex={0} aria-label="输出">
      {lines.join('\n')}
    </pre>
  )
}
