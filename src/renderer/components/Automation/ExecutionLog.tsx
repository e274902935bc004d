/*
 * Shows the history of automation runs, grouped by day, with filters by result, a text search and
 * details that fold out. Logs come from the automation store and pass through isShown, which tests
 * status and text, then byDay, which makes one section per day. The component holds the filter,
 * the search text and the id of the expanded run, and Run only draws a log and reports clicks
 * back. Conversation summaries decide whether a run can still link to its conversation.
 */
import { useMemo, useState } from 'react'
import { localTime, type AutomationLog } from '../../stores/automations/automation'
import { useConversationStore } from '../../stores/conversations/conversationStore'
import { END_LABELS } from '../../stores/tasks/outcome'
import { Icon } from '../../theme/Icon'
import { Badge } from '../controls/Badge'
import { Button } from '../controls/buttons/Button'
import { TextField } from '../controls/Fields'
import { ListRow } from '../controls/lists/ListRow'
import { EmptyState } from '../controls/lists/EmptyState'
import { FilterTabs } from './FilterTabs'
import { useAutomationLogs, useClock } from './useAutomations'

/**
 * Apart from "all", an id here is compared directly with a log's status, so a changed id would
 * match no logs. The "as const" keeps the ids as literal types, from which Filter is derived, so a
 * new entry extends the type too.
 */
const EXECUTION_LOG_FILTERS = [
  { id: 'all', label: '全部记录', icon: 'ClipboardList' },
  { id: 'success', label: '执行成功', icon: 'CheckCircle2' },
  { id: 'waiting', label: END_LABELS.waiting, icon: 'MessageSquare' },
  { id: 'failed', label: '执行失败', icon: 'XCircle' },
  { id: 'running', label: '运行中', icon: 'Clock' },
  { id: 'cancelled', label: '已取消', icon: 'Ban' },
] as const
type Filter = (typeof EXECUTION_LOG_FILTERS)[number]['id']

/**
 * Looked up by a log's status. The icon appears in the row and the label in the expanded details,
 * so the wording here is shorter than in the filters.
 */
const STATES = {
  success: { label: '成功', icon: 'CheckCircle2' },
  waiting: { label: END_LABELS.waiting, icon: 'MessageSquare' },
  failed: { label: '失败', icon: 'XCircle' },
  running: { label: '运行中', icon: 'Clock' },
  cancelled: { label: '已取消', icon: 'Ban' },
} as const

/**
 * Counted in UTF-16 units, as by string length. An output of exactly 100 is shown whole in the
 * row, and one of 101 is cut to 100 plus an ellipsis. The expanded details show the full text.
 */
const SHOWN_OUTPUT = 100

/** Lists all runs, the newest first, with links to their conversations. */
export function ExecutionLog({ onOpenConversation }: { onOpenConversation(id: string): void }) {
  const logs = useAutomationLogs()
  // Keeps the date part, such as "2026-12-25", to compare with the keys from byDay. Because the
  // clock ticks, the heading for today moves on after midnight even if no new log arrives.
  const today = localTime(useClock()).slice(0, 10)
  const [filter, setFilter] = useState<Filter>('all')
  const [search, setSearch] = useState('')
  // Holds a single id, so expanding one run folds up the one that was open before.
  const [expandedId, setExpandedId] = useState<string>()
  const summaries = useConversationStore(({ summaries }) => summaries)
  // A set makes the lookup for each run cheap. Without summaries it is empty, since a Set made
  // from undefined has no members.
  const conversations = useMemo(() => new Set(summaries?.map(({ id }) => id)), [summaries])
  // The clock renders this component again at intervals. The memo avoids filtering and grouping
  // the logs each time, as long as logs, filter and search stay the same.
  const days = useMemo(
    () => byDay(logs.filter((log) => isShown(log, filter, search))),
    [logs, filter, search],
  )
  return (
    <section>
      <div className="automation-bar">
        <label className="automation-search">
          <Icon name="Search" size={14} />
          <TextField
            type="search"
            placeholder="搜索任务名称或输出内容…"
            aria-label="搜索执行记录"
            value={search}
            onChange={setSearch}
          />
        </label>
        <FilterTabs
          label="按结果筛选"
          filters={EXECUTION_LOG_FILTERS}
          countOf={(id) => (id === 'all' ? undefined : logs.filter(({ status }) => status === id).length)}
          current={filter}
          onChange={setFilter}
        />
      </div>
      {days.size === 0 && <EmptyState icon="History" title="暂无执行记录" />}
      {[...days].map(([day, logs]) => (
        <section key={day} className="automation-day">
          <h2>{day === today ? '今天' : day}</h2>
          {logs.map((log) => (
            <Run
              key={log.id}
              log={log}
              isExpanded={log.id === expandedId}
              hasConversation={conversations.has(log.conversationId ?? '')}
              onToggle={() => setExpandedId(log.id === expandedId ? undefined : log.id)}
              onOpenConversation={onOpenConversation}
            />
          ))}
        </section>
      ))}
    </section>
  )
}

/**
 * A log must pass both tests: the status filter, and the search in either its name or its output.
 */
function isShown({ status, autoName, output }: AutomationLog, filter: Filter, search: string): boolean {
  if (filter !== 'all' && status !== filter) return false
  // Both sides are put in lower case, so "CI" finds "ci". A search of only spaces is trimmed to
  // nothing, which every text includes, so it hides no logs.
  const wanted = search.trim().toLowerCase()
  return [autoName, output].some((text) => text.toLowerCase().includes(wanted))
}

/**
 * A Map iterates in the order of insertion, so the days, and the runs within a day, keep the order
 * of the logs passed in. Sorting has to happen before this call.
 */
function byDay(logs: AutomationLog[]): Map<string, AutomationLog[]> {
  const days = new Map<string, AutomationLog[]>()
  for (const log of logs) {
    // Takes the part before the first space, so "2026-12-25 09:00" goes under "2026-12-25". If
    // that part is empty, the timestamp serves as the heading instead.
    const day = log.fullTime.split(' ')[0] || log.timestamp
    const others = days.get(day)
    // Appends to an array created here for the day, so the caller's list stays unchanged.
    if (others) others.push(log)
    else days.set(day, [log])
  }
  return days
}

interface RunProps {
  log: AutomationLog
  isExpanded: boolean
  /**
   * True if the log's conversation is among the known summaries. If it is false, the details
   * distinguish a run whose conversation is gone from one that never had any.
   */
  hasConversation: boolean
  onToggle(): void
  onOpenConversation(id: string): void
}

function Run({ log, isExpanded, hasConversation, onToggle, onOpenConversation }: RunProps) {
  // The default lets the details test for a missing conversation with a plain truthiness check,
  // and gives onOpenConversation a string.
  const { autoName, status, output, timestamp, fullTime, duration, trigger, conversationId = '' } = log
  // A status that STATES doesn't know is shown as cancelled, so the row still has an icon and a
  // label. The data-status attribute keeps the original value.
  const state = STATES[status] ?? STATES.cancelled
  // Any trigger other than "scheduled" is shown as a manual run.
  const isScheduled = trigger === 'scheduled'
  return (
    <div className="automation-run" data-status={status}>
      <ListRow
        icon={state.icon}
        label={autoName}
        detail={output.length > SHOWN_OUTPUT ? `${output.slice(0, SHOWN_OUTPUT)}…` : output}
        isExpanded={isExpanded}
        onOpen={onToggle}
      >
        <Badge>{isScheduled ? '定时' : '手动'}</Badge>
        <time>{timestamp}</time>
        <data>{duration}</data>
      </ListRow>
      {isExpanded && (
        <div className="automation-details">
          <dl>
            <dt>任务</dt>
            <dd>{autoName}</dd>
            <dt>时间</dt>
            <dd>{fullTime}</dd>
            <dt>触发方式</dt>
            <dd>{isScheduled ? '定时触发' : '手动执行'}</dd>
            <dt>耗时</dt>
            <dd>{duration}</dd>
            <dt>状态</dt>
            <dd className="automation-state">{state.label}</dd>
            <dt>对话</dt>
            <dd>
              {hasConversation ? (
                <Button icon="MessageSquare" onClick={() => onOpenConversation(conversationId)}>
                  查看对话
                </Button>
              ) : (
                <span>{conversationId ? '已删除' : '—'}</span>
              )}
            </dd>
          </dl>
          <h3>输出详情</h3>
          <pre>{output}</pre>
        </div>
      )}
    </div>
  )
}
