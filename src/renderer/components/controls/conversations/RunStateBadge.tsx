import { Spinner } from '../Spinner'
import type { RunState } from './useRunStates'
import './runStateBadge.css'

const ends: Partial<Record<string, { mark: string; title: string }>> = {
  completed: { mark: '✓', title: '已完成' },
  error: { mark: '!', title: '执行出错' },
  cancelled: { mark: '✕', title: '已取消' },
}

/** How the agent's work in a conversation stands. */
export function RunStateBadge({ state }: { state?: RunState | (string & {}) }) {
  if (state === 'running') return <Spinner title="执行中" />
  if (state === 'waiting') return <i className="run-waiting" title="等你回答" />
  const end = state && ends[state]
  return end ? (
    <i className="run-end" data-state={state} title={end.title}>
      {end.mark}
    </i>
  ) : null
}
