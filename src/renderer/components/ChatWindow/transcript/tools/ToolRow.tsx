import type { AgentStep } from '../../../../../shared/agent/events'
import { toolCardStatus } from '../../../../../shared/agent/toolCardStatus'
import { parseRecord } from '../../../../../shared/record'
import { isOver, type TaskFileChange } from '../../../../stores/tasks/agentTask'
import { useTaskStore } from '../../../../stores/tasks/useTaskStore'
import { Icon } from '../../../../theme/Icon'
import { Spinner } from '../../../controls/Spinner'
import { CommandChanges } from './CommandChanges'
import { DiffView, LineCounts } from '../files/DiffView'
import { UndoButton } from './UndoButton'
import { Fold } from '../Fold'
import { commandStatusTexts, describeCall, detailsOf, isCommand, statusTexts } from './toolTexts'
import { useStep, type StepPlace } from '../useStep'

interface ToolRowProps {
  rowKey: string
  taskId: string
  at: number
  call: AgentStep
  result?: AgentStep
  /** All that the call has changed: one file as a rule, many where a command ran. */
  changes: readonly TaskFileChange[]
}

/** A tool call as one line; unfolded it shows what was asked and what came of it. */
export function ToolRow({ rowKey, taskId, at, call, result, changes }: ToolRowProps) {
  // A tool that writes one file names its backup; all else is what a command did on its way.
  const own = result?.metadata.backupId
  const change = changes.find(({ backupId }) => own !== undefined && backupId === own)
  const others = change ? changes.filter((each) => each !== change) : changes
  const { icon, label, object } = describeCall(call)
  return (
    <>
      <Fold
        rowKey={rowKey}
        className="tool"
        label={
          <>
            <Icon name={icon} size={14} />
            <span className="tool-verb">{label}</span>
            <span className="tool-object">{object}</span>
            {change && <LineCounts diffs={[change.diff]} isUndone={change.resolved} />}
            <Status taskId={taskId} call={call} result={result} />
          </>
        }
        aside={change && <UndoButton taskId={taskId} change={change} />}
      >
        {() => (
          <>
            {change ? <DiffView diff={change.diff} /> : <Fields values={call.metadata.args ?? {}} />}
            {result && !change && (
              <Result
                text={call.metadata.output ?? result.metadata.result ?? ''}
                asked={call.metadata.args}
              />
            )}
          </>
        )}
      </Fold>
      {!result && <RunningOutput taskId={taskId} at={at} />}
      {others.length > 0 && <CommandChanges rowKey={`${rowKey}:changes`} taskId={taskId} changes={others} />}
    </>
  )
}

/** What went well needs no word. */
function Status({ taskId, call, result }: Pick<ToolRowProps, 'taskId' | 'call' | 'result'>) {
  const isRunning = useTaskStore(({ tasks }) => tasks.some((task) => task.id === taskId && !isOver(task)))
  const status = toolCardStatus(result, isRunning)
  const text = (isCommand(call) ? commandStatusTexts : statusTexts)[status]
  if (status === 'running') return <Spinner title={text} />
  if (status === 'success') return null
  return (
    <span className="tool-outcome" data-status={status}>
      {text}
    </span>
  )
}

/** What a command prints. Of one that was stopped, it stays. */
function RunningOutput(place: StepPlace) {
  const output = useStep(place)?.metadata.output
  return output ? (
    <div className="tool-output">
      <pre>{output}</pre>
    </div>
  ) : null
}

function Fields({ values }: { values: Record<string, unknown> }) {
  return (
    <dl className="tool-fields">
      {detailsOf(values).map(({ name, label, text }) => (
        <div key={name}>
          <dt>{label}</dt>
          <dd>{text}</dd>
        </div>
      ))}
    </dl>
  )
}

/** Most tools answer an object, which may have been cut off on its way here. What was asked stands above. */
function Result({ text, asked = {} }: { text: string; asked?: Record<string, unknown> }) {
  const values = parseRecord(text)
  if (!values) return <pre className="tool-result">{text}</pre>
  return <Fields values={Object.fromEntries(Object.entries(values).filter(([name]) => !(name in asked)))} />
}
