import type { AgentStep } from '../../../../../shared/agent/events'
import { toolCardStatus, type ToolCardStatus } from '../../../../../shared/agent/toolCardStatus'
import type { TaskFileChange } from '../../../../stores/tasks/agentTask'
import { isTaskRunning, useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Icon } from '../../../../theme/Icon'
import { Spinner } from '../../../controls/Spinner'
import { DiffView, LineCounts } from '../../../Diff/DiffView'
import { Fold } from '../parts/Fold'
import { useStep, type StepPlace } from '../parts/useStep'
import { CallDetails, CommandDetails } from './CallDetails'
import { CallTarget } from './CallTarget'
import { CommandChanges } from './CommandChanges'
import { DeletedFileBackups } from './DeletedFileBackups'
import { CommandFixes } from './CommandFixes'
import { SkipButton } from './SkipButton'
import { commandStatusTexts, describeCall, isCommand, statusTexts } from './toolTexts'
import { UndoButton } from './UndoButton'
import './tools.css'

interface AgentToolCardProps {
  rowKey: string
  taskId: string
  at: number
  call: AgentStep
  result?: AgentStep
  /** The files that the call has changed: usually one, but many for a command. */
  changes: readonly TaskFileChange[]
}

/** A tool call in one line, which expands to its arguments and its result. */
export function AgentToolCard({ rowKey, taskId, at, call, result, changes }: AgentToolCardProps) {
  const isRunning = useTaskStore(() => isTaskRunning(taskId))
  const status = toolCardStatus(result, isRunning)
  // The result of a tool that writes one file contains the backup's id. All other changes were made by a command.
  const own = result?.metadata.backupId
  const change = changes.find(({ backupId }) => own !== undefined && backupId === own)
  const others = change ? changes.filter((each) => each !== change) : changes
  const { icon, label, purpose } = describeCall(call)
  const Details = isCommand(call) ? CommandDetails : CallDetails
  return (
    <>
      <Fold
        rowKey={rowKey}
        className="tool"
        label={
          <>
            <Icon name={icon} size={14} />
            <span className="tool-verb">{label}</span>
            <CallTarget call={call} />
            {purpose && (
              <span className="tool-purpose" title={purpose}>
                {purpose}
              </span>
            )}
            {change && <LineCounts diffs={[change.diff]} isUndone={change.resolved} />}
            <Status status={status} call={call} />
          </>
        }
        aside={
          <>
            {status === 'running' && <SkipButton taskId={taskId} />}
            {change && <UndoButton taskId={taskId} change={change} />}
          </>
        }
      >
        {() => (change ? <DiffView diff={change.diff} /> : <Details call={call} result={result} />)}
      </Fold>
      {!result && <RunningOutput taskId={taskId} at={at} />}
      {isCommand(call) && <CommandFixes rowKey={rowKey} taskId={taskId} call={call} status={status} />}
      {others.length > 0 && <CommandChanges rowKey={`${rowKey}:changes`} taskId={taskId} changes={others} />}
      <DeletedFileBackups taskId={taskId} changes={changes} />
    </>
  )
}

function Status({ status, call }: { status: ToolCardStatus; call: AgentStep }) {
  if (status === 'success') return null
  const text = (isCommand(call) ? commandStatusTexts : statusTexts)[status]
  if (status === 'running') return <Spinner title={text} />
  return (
    <span className="tool-status" data-status={status}>
      {text}
    </span>
  )
}

/** The output of a running command. It remains visible when the command was stopped. */
function RunningOutput(place: StepPlace) {
  const output = useStep(place)?.metadata.output
  return output ? (
    <div className="tool-output">
      <pre>{output}</pre>
    </div>
  ) : null
}
