/*
 * Draws a task's status line and lets the reader fold the process, stop the task or copy
 * everything. It reads the task from the store by id and derives the mark, the facts and the time
 * from it. Folding also remembers the reading position, so that expanding can return to it.
 */
import { hasFailedOrStopped, isOver, type AgentTask } from '../../../../stores/tasks/agentTask'
import { endMessage } from '../../../../stores/tasks/outcome'
import { useTask } from '../../../../stores/tasks/useTaskStore'
import { Icon } from '../../../../theme/Icon'
import type { IconName } from '../../../../theme/icons'
import { IconButton } from '../../../controls/buttons/Button'
import { stopTask } from '../../sending/stopRun'
import { copyMessage } from '../messages/actions/copyMessage'
import { positionBelow, restorePosition, type ReadingPosition } from '../parts/readingPosition'
import { useKeptState } from '../parts/useKeptState'
import { useSecondsSince, useSilence } from '../parts/useSecondsSince'
import { useRowFold } from '../useUnfoldedRows'
import { clock, runStatus } from './runStatus'

const MAX_GOAL_LENGTH = 60

/** The first row of a task: one line with its status, which expands and collapses the other rows. */
export function RunHeader({ rowKey, taskId, rounds }: { rowKey: string; taskId: string; rounds: number }) {
  const task = useTask(taskId)
  const [isOpen, setOpen] = useRowFold(rowKey, true)
  const [place, keepPlace] = useKeptState<ReadingPosition | undefined>(`${rowKey}:place`, undefined)
  const isRunning = task !== undefined && !isOver(task)
  // React needs the same hooks in each render, so they all run before the return for a missing
  // task. That is why the start time has a fallback.
  const seconds = useSecondsSince(task?.createdAt ?? 0, isRunning)
  const silence = useSilence(task, isRunning)
  if (!task) return null
  const toggle = ({ currentTarget }: { currentTarget: Element }) => {
    // The position has to be measured before `setOpen`, while the rows are still laid out. It is
    // undefined if the reader has not collapsed the task before.
    if (isOpen) keepPlace(positionBelow(currentTarget))
    else restorePosition(place)
    setOpen(!isOpen)
  }
  const { status, goal, toolCallsCount, hasChangedNothing } = task
  // Facts that don't apply become false, undefined or empty and are filtered out before joining.
  // With 3 calls and 0 rounds, only the calls are mentioned.
  const facts = [
    toolCallsCount > 0 && `${toolCallsCount} 个工具调用`,
    rounds > 0 && `${rounds} 条过程消息`,
    hasChangedNothing && (status === 'answered' || status === 'completed') && '没有改动文件',
    !isOpen && endMessage(task)?.title, // otherwise the last row shows it
  ]
  // Any status that isn't over is presented as `running`. The goal appears only when collapsed:
  // one of 61 characters is cut to 60 and an ellipsis, with the full text in the tooltip.
  return (
    <div className="run-header" data-status={isRunning ? 'running' : status}>
      <button type="button" title={isOpen ? '收起过程' : '展开过程'} aria-expanded={isOpen} onClick={toggle}>
        <Icon name="ChevronRight" size={13} className="fold-arrow" />
        <RunMark status={isRunning ? 'running' : status} />
        {!isOpen && (
          <span className="run-goal" title={goal}>
            {goal.length > MAX_GOAL_LENGTH ? `${goal.slice(0, MAX_GOAL_LENGTH)}…` : goal}
          </span>
        )}
        <span className="run-facts">{facts.filter(Boolean).join(' · ')}</span>
        <span role="status">{runStatus(task, silence)}</span>
        <RunTime task={task} seconds={seconds} />
      </button>
      {isRunning && <IconButton icon="Square" size={12} label="停止任务" onClick={() => stopTask(taskId)} />}
      <IconButton
        icon="ClipboardList"
        size={13}
        label="复制全部"
        onClick={() => void copyMessage(textOf(task))}
      />
    </div>
  )
}

/**
 * A status without an entry, such as `answered`, gets no mark.
 */
const marks: Record<string, IconName> = {
  completed: 'Check',
  waiting: 'MessageSquare',
  error: 'X',
  cancelled: 'X',
}

function RunMark({ status }: { status: string }) {
  if (status === 'running') return <i className="run-mark" />
  const icon = marks[status]
  return icon ? <Icon name={icon} size={13} className="run-mark" /> : null
}

function RunTime({ task, seconds }: { task: AgentTask; seconds: number }) {
  const { durationMs = 0 } = task
  // A running task shows the seconds counted by the header, and a finished one its recorded
  // duration. Part seconds are dropped, so 59,999 ms counts as 59 seconds.
  if (!isOver(task)) return <time>{clock(seconds)}</time>
  if (hasFailedOrStopped(task)) return null
  return <time title="任务总用时">总用时 {clock(Math.floor(durationMs / 1000))}</time>
}

/**
 * Includes every step with its type, also those that the transcript folds or hides.
 */
function textOf({ steps, result }: AgentTask): string {
  const pieces = steps.map(({ type, content }) => `[${type}] ${content}`)
  return [...pieces, result && `\n--- 最终结果 ---\n${result}`].join('\n\n')
}
