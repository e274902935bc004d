import { useAnswerStore } from '../../../../stores/answers/useAnswerStore'
import { withoutEmoji } from '../withoutEmoji'

/** Where the next words of an answer will stand, and until the first are there, what is waited for. */
export function AnswerActivity({ id }: { id: string }) {
  const running = useAnswerStore(({ answers }) => answers[id])
  if (!running) return null
  const { message, status } = running
  return (
    <div className="run-activity">
      <i />
      {!message.content && (
        <span role="status">{message.thinking ? '正在思考…' : withoutEmoji(status) || '正在准备…'}</span>
      )}
    </div>
  )
}
