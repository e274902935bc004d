import type { EndState } from '../../../stores/tasks/agentTask'
import { END_LABELS } from '../../../stores/tasks/outcome'
import { Spinner } from '../Spinner'
import type { RunState } from './useRunStates'
import './runStateBadge.css'

const marks: Partial<Record<string, string>> = { completed: '✓', error: '!', cancelled: '✕' }

/** Shows the state of the agent's work in a conversation. Answers without changes have no mark. */
export function RunStateBadge({ state }: { state?: RunState | (string & {}) }) {
  if (state === 'running') return <Spinner title="执行中" />
  if (state === 'waiting') return <i className="run-waiting" title={END_LABELS.waiting} />
  const mark = state && marks[state]
  return mark ? (
    <i className="run-end" data-state={state} title={END_LABELS[state as EndState]}>
      {mark}
    </i>
  ) : null
}
