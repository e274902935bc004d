import { useEffect, useState } from 'react'
import { useAnswerStore } from '../../../../stores/answers/useAnswerStore'
import { withoutEmoji } from '../../../../../shared/text/withoutEmoji'

const SLOW_AFTER_MS = 60_000

/** Shown at the end of a growing answer. Before the first text arrives, it tells what the answer is waiting for. */
export function AnswerActivity({ id }: { id: string }) {
  const running = useAnswerStore(({ answers }) => answers[id])
  const [isSlow, setSlow] = useState(false)
  useEffect(() => {
    const timer = setTimeout(setSlow, SLOW_AFTER_MS, true)
    return () => clearTimeout(timer)
  }, [])
  if (!running) return null
  const { status } = running
  const waitingFor = isSlow
    ? '任务较长，模型响应比较慢，请耐心等待'
    : withoutEmoji(status ?? '') || '等待模型响应中。。。。。。'
  return (
    <div className="run-activity">
      <i />
      {status !== undefined && <span role="status">{waitingFor}</span>}
    </div>
  )
}
