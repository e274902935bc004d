import type { AgentStep } from '../../../../../shared/agent/events'
import { describeCall } from './toolTexts'
import './tools.css'

/** What a tool call is about. If a path is too long to fit, its start is cut off, because the file's name matters most. */
export function CallTarget({ call }: { call: AgentStep }) {
  const { object } = describeCall(call)
  const path = call.metadata.args?.path
  const isPath = typeof path === 'string' && path.endsWith(object)
  return (
    <span className="tool-object" data-path={isPath || undefined} title={object}>
      <bdi>{object}</bdi>
    </span>
  )
}
