/*
 * Shows the automations as cards that can be filtered by status, with switches and buttons to
 * pause, run or delete them. The list reads the automations and the clock once and passes both
 * down. Each card adds what the conversation and task stores know about its conversation. Changes
 * go to `automationScheduler`; the components keep no copy of an automation and show the new state
 * when they are rendered with new data.
 */
import { useState } from 'react'
import type { Automation } from '../../stores/automations/automation'
import { automationScheduler } from '../../stores/automations/automationScheduler'
import { useConversationStore } from '../../stores/conversations/conversationStore'
import { isWaitingForUser } from '../../stores/tasks/agentTask'
import { useTaskStore } from '../../stores/tasks/useTaskStore'
import { Icon } from '../../theme/Icon'
import type { IconName } from '../../theme/icons'
import { Badge } from '../controls/Badge'
import { Button, IconButton } from '../controls/buttons/Button'
import { Switch } from '../controls/Fields'
import { EmptyState } from '../controls/lists/EmptyState'
import { askIfSure } from '../controls/overlays/ask'
import { allowNotifications } from '../controls/overlays/notify'
import { showToast } from '../controls/overlays/Toast'
import { Spinner } from '../controls/Spinner'
import { describeLastRun, describeMissedRun, describeNextRun, describeSchedule } from './describeAutomation'
import { FilterTabs } from './FilterTabs'
import { useAutomations, useClock } from './useAutomations'

/**
 * Serves twice: as the choices of the filter bar, and as the source of label and icon for a card's
 * status badge. The ids other than 'all' must therefore equal the status values of an automation.
 * `as const` keeps them as literals, from which `Filter` is derived.
 */
const AUTOMATION_STATUS_FILTERS = [
  { id: 'all', label: '全部', icon: 'ClipboardList' },
  { id: 'active', label: '定时开启', icon: 'Circle' },
  { id: 'paused', label: '定时关闭', icon: 'Pause' },
  { id: 'cancelled', label: '已取消', icon: 'Ban' },
  { id: 'failed', label: '执行失败', icon: 'XCircle' },
] as const
type Filter = (typeof AUTOMATION_STATUS_FILTERS)[number]['id']

/**
 * The `Record` makes the type check fail when a new automation type has no label and icon here.
 */
const TYPES: Record<Automation['type'], { label: string; icon: IconName }> = {
  loop: { label: '循环', icon: 'RefreshCw' },
  cron: { label: '定时', icon: 'Calendar' },
  remind: { label: '提醒', icon: 'AlarmClock' },
}

/**
 * Shared by the list and its cards, because the list only passes the callback through.
 */
interface OpensConversations {
  onOpenConversation(id: string): void
}

export function AutomationList({ onOpenConversation }: OpensConversations) {
  const automations = useAutomations()
  // One clock value for the whole list, so that the times on all cards are worked out from the
  // same moment.
  const now = useClock()
  const [filter, setFilter] = useState<Filter>('all')
  // The same condition as in `countOf` below. Change both together, or a tab's number will not
  // match the cards it shows.
  const shown = automations.filter(({ status }) => filter === 'all' || status === filter)
  return (
    <section>
      <div className="automation-bar">
        <FilterTabs
          label="按状态筛选"
          filters={AUTOMATION_STATUS_FILTERS}
          countOf={(id) => automations.filter(({ status }) => id === 'all' || status === id).length}
          current={filter}
          onChange={setFilter}
        />
        <p>到点运行时，程序窗口要开着，可以最小化。</p>
      </div>
      {shown.length === 0 && (
        <EmptyState icon="Bot" title="暂无匹配的自动化任务" hint="从上方模板创建或切换筛选条件" />
      )}
      {shown.map((automation) => (
        <AutomationCard
          key={automation.id}
          automation={automation}
          now={now}
          onOpenConversation={onOpenConversation}
        />
      ))}
    </section>
  )
}

interface AutomationCardProps extends OpensConversations {
  automation: Automation
  now: number
}

/**
 * Shows one automation. Optional rows, such as granted permissions, a missed run or the link to
 * the conversation, appear only when there is something to tell.
 */
function AutomationCard({ automation, now, onOpenConversation }: AutomationCardProps) {
  const { id, name, prompt, status, runCount, conversationId, lastOutput = '' } = automation
  // Missing lists count as empty. The “收回” buttons store an empty list, so after taking back a
  // permission the card looks as if none had been given.
  const { allowedCalls = [], allowedHosts = [] } = automation
  // The fallback matters for data whose type isn't among the known ones: such a card is shown as a
  // reminder instead of failing on `type.icon`.
  const type = TYPES[automation.type] ?? TYPES.remind
  // Undefined for a status without an entry; the badge is then left out.
  const state = AUTOMATION_STATUS_FILTERS.find((filter) => filter.id === status)
  // The log keeps an id even when its conversation is no longer listed, so the button needs this
  // check. While `summaries` isn't there yet the result is undefined, which hides the button too.
  const hasConversation = useConversationStore(({ summaries }) =>
    summaries?.some((each) => each.id === conversationId),
  )
  // A task is found by its conversation, not by the automation's id. While one waits for the user,
  // the card says so in place of the next run.
  const isAsking = useTaskStore(({ tasks }) =>
    tasks.some((task) => task.conversationId === conversationId && isWaitingForUser(task)),
  )
  const next = describeNextRun(automation, now)
  // An empty result hides the row with the advice to run the automation by hand.
  const missed = describeMissedRun(automation)
  return (
    <article className="automation-card" data-type={automation.type} data-status={status}>
      <header>
        <h3>{name}</h3>
        <Badge>
          <Icon name={type.icon} size={12} />
          {type.label}
        </Badge>
        {state && (
          <Badge data-status={status}>
            <Icon name={state.icon} size={12} />
            {state.label}
          </Badge>
        )}
        <Actions automation={automation} />
      </header>
      <p className="automation-prompt">{prompt}</p>
      <p className="automation-when">
        <Icon name="Timer" size={13} />
        <span>{describeSchedule(automation)}</span>
        <span>{isAsking ? '在对话里等你回答' : next}</span>
      </p>
      {allowedCalls.length > 0 && (
        <p className="automation-when">
          <Icon name="ShieldCheck" size={13} />
          <span title={allowedCalls.map(({ subject }) => subject).join('\n')}>
            按时运行时可以执行你允许过的 {allowedCalls.length} 个不能撤销的操作
          </span>
          <Button kind="quiet" onClick={() => automationScheduler.update(id, { allowedCalls: [] })}>
            收回
          </Button>
        </p>
      )}
      {allowedHosts.length > 0 && (
        <p className="automation-when">
          <Icon name="ShieldCheck" size={13} />
          <span>已允许 {allowedHosts.join('、')}</span>
          <Button kind="quiet" onClick={() => automationScheduler.update(id, { allowedHosts: [] })}>
            收回
          </Button>
        </p>
      )}
      {missed && (
        <p className="automation-missed">
          <Icon name="AlarmClock" size={13} />
          {missed}。可以点“运行一次”补上。
        </p>
      )}
      <footer>
        <span title={lastOutput}>{lastOutput}</span>
        {conversationId && hasConversation && (
          <Button kind="quiet" icon="MessageSquare" onClick={() => onOpenConversation(conversationId)}>
            查看对话
          </Button>
        )}
        <span>
          已执行 {runCount} 次 · {describeLastRun(automation, now)}
        </span>
      </footer>
    </article>
  )
}

/**
 * Switch and buttons of a card. The switch concerns the schedule only; running once works whether
 * it is on or off.
 */
function Actions({ automation: { id, name, status, lastRunStatus } }: { automation: Automation }) {
  // Every status but 'active' shows the switch as off, including 'cancelled' and 'failed'.
  const isOn = status === 'active'
  const toggle = () => {
    // `isOn` still holds the value from the last render after this call, so the toast below
    // describes the change away from it: true leads to the message that the schedule was turned
    // off.
    automationScheduler.toggle(id)
    allowNotifications()
    showToast(isOn ? '⏸️ 已关闭定时调度，不会再自动运行' : '▶️ 已开启定时调度，将按计划自动运行')
  }
  const run = () => {
    showToast(`🚀 已手动运行一次: "${name}"`)
    // Not awaited, since a run can take long. Its progress comes back through `lastRunStatus`:
    // while that is 'running', a spinner takes the place of the button, so the card offers no
    // second start.
    void automationScheduler.runNow(id)
  }
  const remove = async () => {
    // Nothing is removed until the user has agreed; a refusal ends here without a message.
    if (!(await askIfSure(`删除自动化“${name}”？`, '删除', '它不会再运行。执行记录和对话会留下。'))) return
    automationScheduler.remove(id)
    showToast('🗑️ 自动化已删除')
  }
  return (
    <div className="automation-actions">
      <span>
        <Icon name="CalendarClock" size={12} />
        定时调度
      </span>
      <Switch
        isOn={isOn}
        label="定时调度开关"
        title={
          isOn
            ? '定时调度已开启：到点会自动运行。点击开关可暂停'
            : '定时调度已关闭：不会自动运行。点击开关可重新开启'
        }
        onChange={toggle}
      />
      {lastRunStatus === 'running' ? (
        <span className="automation-running">
          <Spinner />
          执行中
        </span>
      ) : (
        <Button kind="quiet" icon="Play" title="立即执行一次，不影响定时调度开关" onClick={run}>
          运行一次
        </Button>
      )}
      <IconButton icon="Trash2" size={14} label="删除" title="删除该任务" onClick={remove} />
    </div>
  )
}
