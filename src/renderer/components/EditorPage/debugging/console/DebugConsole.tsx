/*
 * Draws the stored output pieces and, during a pause, a field for expressions. A question and its
 * answer are added to the same store as the program's output, so they appear in one sequence.
 */
import { useState } from 'react'
import { TextField } from '../../../controls/Fields'
import { onEnter } from '../../../controls/isComposing'
import { useStickToEnd } from '../../panels/useStickToEnd'
import { appendDebugOutput, useDebugConsole } from './consoleLines'
import { evaluate } from '../debugging'
import { useDebug } from '../useDebug'
import './debugConsole.css'

/** Shows the program's output, and evaluates expressions while the program is paused. */
export function DebugConsole() {
  const pieces = useDebugConsole(({ pieces }) => pieces)
  const canAsk = useDebug(({ frameId }) => frameId !== null)
  // The newest id changes with new output even when the number of pieces stays at its limit of
  // 1000.
  const list = useStickToEnd<HTMLDivElement>(`${pieces.at(-1)?.id} ${canAsk}`)
  const [expression, setExpression] = useState('')

  const ask = async () => {
    const input = expression.trim()
    if (!input) return
    setExpression('')
    // The question is added before the wait, so it stands above its answer.
    appendDebugOutput(`> ${input}\n`, 'input')
    // An empty result still prints an empty line; the placeholder stands for a missing one.
    appendDebugOutput(`${(await evaluate(input)) ?? '(无法求值)'}\n`, 'stdout')
  }
  return (
    <div className="debug-console">
      <div {...list}>
        {pieces.length === 0 && <p>调试控制台输出将显示在这里</p>}
        {pieces.map(({ id, text, type }) => (
          <span key={id} data-type={type}>
            {text}
          </span>
        ))}
      </div>
      {canAsk && (
        <TextField
          aria-label="表达式"
          placeholder="在暂停处求值，回车执行"
          value={expression}
          onChange={setExpression}
          onKeyDown={onEnter(ask)}
        />
      )}
    </div>
  )
}
