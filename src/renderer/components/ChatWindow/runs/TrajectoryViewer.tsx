/*
 * Shows recorded runs on the left and the timeline of the selected one beside them. The list joins
 * the host's recordings with the goals and conversations stored in the database. Selecting a run
 * loads its events, which timelineOf condenses into entries. From any entry the user can fork: the
 * steps before it become text in the composer of the run's conversation, where the user can still
 * edit it. Deleting a run reloads the list.
 */
import { startTransition, useEffect, useState } from 'react'
import type { TrajectorySummary } from '../../../../shared/agent/records'
import { textOf } from '../../../../shared/record'
import { formatFileSize } from '../../../../shared/text/formatFileSize'
import { useConversationStore } from '../../../stores/conversations/conversationStore'
import { nextFrame } from '../../../stores/nextFrame'
import { Icon } from '../../../theme/Icon'
import { Button, IconButton } from '../../controls/buttons/Button'
import { GrowingList } from '../../controls/lists/GrowingList'
import { ListRow } from '../../controls/lists/ListRow'
import { EmptyState } from '../../controls/lists/EmptyState'
import { askIfSure } from '../../controls/overlays/ask'
import { Dialog } from '../../controls/overlays/Dialog'
import { showToast } from '../../controls/overlays/Toast'
import { Spinner } from '../../controls/Spinner'
import { replaceTyped } from '../composer/replaceTyped'
import { selectConversation } from '../state/chatStore'
import { dayAndTime } from './dayAndTime'
import { forkText, timelineOf, type TimelineEntry } from './timeline'
import './runs.css'

/**
 * Both added fields may be empty, as a recording can outlive the stored task. The list then shows
 * the task id in place of the goal.
 */
interface Run extends TrajectorySummary {
  goal: string
  conversationId: string
}

const time = new Intl.DateTimeFormat('zh-CN', { timeStyle: 'medium' })

/** Shows recorded runs of the agent. The user can start a new task from any of their steps. */
export function TrajectoryViewer({ onClose }: { onClose(): void }) {
  const [runs, setRuns] = useState<Run[]>()
  const [selected, setSelected] = useState<Run>()
  useEffect(() => void loadRuns().then(setRuns), [])
  const remove = async (run: Run) => {
    // A page that is reloaded during the task restores missed events from its record.
    const { taskIds } = await hostApi.agent.listRunning()
    // The running tasks are asked for at the moment of the click, since a run may have ended or
    // started since the list was loaded.
    if (taskIds.includes(run.taskId)) return showToast('任务还在执行，结束后才能删除它的轨迹')
    if (!(await askIfSure('删除这次执行的轨迹？', '删除', run.goal))) return
    await hostApi.agent.trajectory.delete(run.taskId)
    // Deselecting first takes the timeline of the deleted run off the screen while the list is
    // still loading.
    setSelected(undefined)
    setRuns(await loadRuns())
  }
  /** Writes the steps before an entry into the composer of the run's conversation, as the context for a new task. */
  const fork = async (run: Run, entries: TimelineEntry[], at: number) => {
    // Empty texts are passed over too: a run without a goal takes the text of its last entry, and
    // the fixed title serves if that is empty as well.
    const title = run.goal || entries.at(-1)?.text || '基于轨迹分叉继续执行'
    onClose()
    await selectConversation(run.conversationId)
    nextFrame(() => replaceTyped(`${title}\n\n${forkText(entries, at)}`)) // only after the dialog has closed
  }
  return (
    <Dialog title="执行轨迹" width={980} className="runs" onClose={onClose}>
      <div className="runs-columns">
        <nav aria-label="轨迹列表">
          {!runs && <Spinner />}
          <GrowingList
            items={runs ?? []}
            renderItem={(run) => (
              <ListRow
                key={run.taskId}
                label={run.goal || run.taskId}
                detail={dayAndTime.format(run.startedAt)}
                title={`${run.eventCount} 事件 · ${formatFileSize(run.sizeBytes)}`}
                isCurrent={run.taskId === selected?.taskId}
                onOpen={() => setSelected(run)}
              />
            )}
          />
        </nav>
        {runs?.length === 0 && (
          <EmptyState icon="History" title="暂无轨迹" hint="Agent 任务执行时会自动记录事件流" />
        )}
        {selected && (
          <Timeline
            key={selected.taskId}
            run={selected}
            onFork={(entries, at) => void fork(selected, entries, at)}
            onRemove={() => void remove(selected)}
          />
        )}
        {!selected && runs && runs.length > 0 && (
          <EmptyState
            icon="History"
            title="选择一个轨迹查看时间线"
            hint="在任意步骤上点击「从此分叉」可从该点继续执行"
          />
        )}
      </div>
    </Dialog>
  )
}

/** Returns the recorded runs with their goals, if still known. Runs of other users are left out. */
async function loadRuns(): Promise<Run[]> {
  // An empty list after a failure ends the spinner; without it the runs would stay undefined.
  const { trajectories } = await hostApi.agent.trajectory.list().catch(() => {
    showToast('加载轨迹列表失败')
    return { trajectories: [] }
  })
  // If the database can't be read, the runs are still listed, just without goals and
  // conversations.
  const { items } = await hostApi.database
    .findAll('agent_tasks', { fields: ['goal', 'conversationId'] })
    .catch(() => ({ items: [] }))
  const tasks = new Map(items.map((task) => [task.id, task]))
  const own = new Set(useConversationStore.getState().summaries?.map(({ id }) => id))
  // A run is dropped only if its conversation is known and isn't among the user's own. Without a
  // known conversation it can't be assigned to anyone, so it stays in the list.
  return trajectories.flatMap((run) => {
    const task = tasks.get(run.taskId)
    const conversationId = textOf(task?.conversationId)
    return conversationId && !own.has(conversationId)
      ? []
      : { ...run, conversationId, goal: textOf(task?.goal) }
  })
}

interface TimelineProps {
  run: Run
  /**
   * The position of the chosen entry in the entries. That entry itself isn't part of the context:
   * forking at 3 hands over entries 0, 1 and 2.
   */
  onFork(entries: TimelineEntry[], at: number): void
  onRemove(): void
}

function Timeline({ run, onFork, onRemove }: TimelineProps) {
  // The viewer keys this component by task id, so another run starts with undefined entries and a
  // spinner, not with the entries of the previous run.
  const [entries, setEntries] = useState<TimelineEntry[]>()
  useEffect(() => {
    // Loading can't be called off, so an answer that arrives after the clean-up is ignored. A
    // failed load counts as a run without events.
    let isWanted = true
    void hostApi.agent.trajectory
      .load(run.taskId)
      .then(({ events }) => {
        const entries = timelineOf(run.taskId, events)
        if (isWanted) startTransition(() => setEntries(entries)) // there may be thousands of entries
      })
      .catch(() => isWanted && setEntries([]))
    return () => {
      isWanted = false
    }
  }, [run.taskId])
  return (
    <section className="timeline">
      <header>
        <strong>{run.goal || run.taskId}</strong>
        <IconButton icon="Trash2" label="删除该轨迹" onClick={onRemove} />
      </header>
      {!entries && <Spinner />}
      {entries?.length === 0 && <EmptyState title="该轨迹暂无事件" />}
      <ol>
        {entries?.map((entry, at) => (
          <Entry key={at} {...entry} number={at} onFork={() => onFork(entries, at)} />
        ))}
      </ol>
    </section>
  )
}

/**
 * Two kinds of position meet here: number is the entry's place in the list, counted from 0, while
 * at is its timestamp.
 */
function Entry({ number, onFork, ...entry }: TimelineEntry & { number: number; onFork(): void }) {
  const [isOpen, setOpen] = useState(false)
  // A timestamp of 0 stands for an unknown time, as for the ending of a run without steps, and
  // isn't shown.
  const { icon, label, text, at, detail } = entry
  return (
    <li>
      <Icon name={icon} size={15} />
      <div>
        <button type="button" aria-expanded={isOpen} onClick={() => setOpen(!isOpen)}>
          <small>#{number}</small>
          <strong>{label}</strong>
          <span>{text}</span>
          {at > 0 && <time>{time.format(at)}</time>}
        </button>
        {isOpen && <pre>{detail}</pre>}
      </div>
      <Button kind="quiet" title={`以 #${number} 之前的步骤为上下文，开启新任务继续执行`} onClick={onFork}>
        从此分叉
      </Button>
    </li>
  )
}
