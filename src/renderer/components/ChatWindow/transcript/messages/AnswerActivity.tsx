/*
 * Reads the running answer from the store and shows its status with the waiting time.
 */
import { useAnswerStore } from '../../../../stores/answers/useAnswerStore'
import { withoutEmoji } from '../../../../../shared/text/withoutEmoji'
import { useSilence } from '../parts/useSecondsSince'
import { LONG_WAIT_S, withWaitingTime } from '../run/runStatus'

/** Shown at the end of a growing answer. Tells what it is waiting for. */
export function AnswerActivity({ id }: { id: string }) {
  const running = useAnswerStore(({ answers }) => answers[id])
  const silence = useSilence(running, running !== undefined)
  if (!running) return null
  const { status } = running
  // A status that is empty without its emoji falls back to the general waiting text. With no
  // status at all, the text stays hidden until the silence reaches `LONG_WAIT_S`.
  const text = withWaitingTime(withoutEmoji(status ?? '') || '正在等待模型响应…', silence)
  return (
    <div className="run-activity">
      <i />
      {(status !== undefined || silence >= LONG_WAIT_S) && <span role="status">{text}</span>}
    </div>
  )
}
