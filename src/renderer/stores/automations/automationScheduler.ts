import type { AllowedCall } from '../../../shared/agent/taskRequest'
import { messageOf, type Unsubscribe } from '../../../shared/result'
import { currentUserKey } from '../../services/session/currentUserKey'
import {
  getSetting,
  hydrateSettings,
  removeSetting,
  setSetting,
  subscribeSettings,
} from '../../storage/settingsDb'
import { localTime, type Automation, type AutomationLog, type RunStatus } from './automation'
import { computeNextRun, isIntervalOverdue, lastMissedRun } from './computeNextRun'
import { DEMO_AUTOMATIONS } from './demoAutomations'
import { StoredList } from './StoredList'

const CHECK_INTERVAL_MS = 15_000
const MAX_LOGS = 500
/** Limits scheduled runs, so that the user's own tasks aren't slowed down. */
const MAX_AT_ONCE = 3
/** The log only needs the start; the conversation has the whole output. */
const MAX_OUTPUT_LENGTH = 10_000
/** A schedule stops after this many failed runs in a row. */
const MAX_FAILURES = 3
const SEEDED = 'quorvel_automations_seeded_v1'
/** The setting with the time at which the user has signed out. */
const signedOutKey = () => `automations_signed_out:${currentUserKey()}`
const openedAt = Date.now()

export interface RunOutcome {
  status: Exclude<RunStatus, 'running'>
  output: string
  /** The run has no result that the user wants to be notified of. */
  isQuiet?: boolean
}

/** The conversation and task of a run. */
export interface RunPlace {
  conversationId: string
  taskId: string
}

/** `homeId` is the automation's own conversation. A run takes place elsewhere while that is busy. */
type BegunRun = RunPlace & { homeId: string }

/** Executes runs. The results are undefined for runs that were interrupted. */
export interface AutomationRunner {
  run(
    automation: Automation,
    trigger: AutomationLog['trigger'],
    onBegun: (run: BegunRun) => void,
  ): Promise<RunOutcome | undefined>
  /** Waits for the end of a run that was started before the page was loaded. */
  follow(taskId: string): Promise<RunOutcome | undefined>
}

/** Events that the user is notified of. */
export type AutomationEvent =
  | { kind: 'ended'; automation: Automation }
  /** Automations that could not run when they were due. */
  | { kind: 'missed'; automations: Automation[] }

export type NewAutomation = Omit<Automation, 'id' | 'status' | 'createdAt' | 'runCount'>

/**
 * Runs automations when they are due. Their list and log are stored in the settings, which all windows share.
 */
export class AutomationScheduler {
  private readonly automations = new StoredList<Automation>('quorvel_automations')
  private readonly logs = new StoredList<AutomationLog>('quorvel_automation_logs')
  private runner?: AutomationRunner
  private started?: AbortController
  /** The ids of automations that are running, and of those that are due and wait for a free place. */
  private readonly running = new Set<string>()
  private readonly due = new Set<string>()
  /** Automations that were due up to this time have been started. */
  private seenUntil = 0
  private readonly listeners = new Set<(news: AutomationEvent) => void>()

  /** Starts the scheduler. A lock lets only one window check the schedules; another one takes over when it closes. */
  start(runner: AutomationRunner): void {
    this.runner = runner
    if (this.started) return
    this.started = new AbortController()
    const { signal } = this.started
    const startedAt = Date.now()
    navigator.locks
      .request('automations', { signal }, () => this.runSchedules(startedAt, signal))
      .catch(() => {}) // stopped before the lock was free
  }

  /** Stops the scheduler. Running automations are completed. */
  stop(): void {
    this.started?.abort()
    this.started = undefined
    this.due.clear()
  }

  /** Stops the scheduler, and remembers why the following runs are missed. */
  signOut(): void {
    this.stop()
    setSetting(signedOutKey(), String(Date.now()))
  }

  onEvent(listener: (news: AutomationEvent) => void): Unsubscribe {
    this.listeners.add(listener)
    return () => void this.listeners.delete(listener)
  }

  subscribe = subscribeSettings
  /** Returns the automations, the newest first. */
  getAutomations = (): Automation[] => this.automations.read()
  /** Returns the log, the newest entry first. */
  getLogs = (): AutomationLog[] => this.logs.read()
  getAutomation = (id: string): Automation | undefined => this.getAutomations().find((each) => each.id === id)

  create(fields: NewAutomation): Automation {
    const now = Date.now()
    const id = `auto-${now}-${nextNumber()}`
    const automation: Automation = { id, status: 'active', createdAt: now, runCount: 0, ...fields }
    void this.automations.change((list) => [automation, ...list])
    return automation
  }

  update(id: string, changes: Partial<Automation>): void {
    void this.change(id, () => changes)
  }

  remove(id: string): void {
    void this.automations.change((list) => list.filter((each) => each.id !== id))
  }

  /** Deletes all automations of the signed-in user, and their log. */
  async removeAll(): Promise<void> {
    await this.automations.change(() => [])
    await this.logs.change(() => [])
  }

  toggle(id: string): void {
    void this.change(id, ({ status, frequencyType }) =>
      status === 'active'
        ? { status: frequencyType === 'once' ? 'cancelled' : 'paused' }
        : { status: 'active', activeSince: Date.now(), failures: 0, missedAt: undefined },
    )
  }

  runNow(id: string): Promise<void> {
    return this.execute(id, 'manual')
  }

  /** Returns the automation that the user has started manually as this task. */
  manualRunOf(taskId: string): Automation | undefined {
    const log = this.getLogs().find((log) => log.taskId === taskId && log.trigger === 'manual')
    return log && this.getAutomation(log.autoId)
  }

  /** Allows a call in future scheduled runs. */
  allowCall(id: string, call: AllowedCall): void {
    const isSame = (each: AllowedCall) => each.subject === call.subject && each.folder === call.folder
    void this.change(id, ({ allowedCalls = [] }) => ({
      allowedCalls: [...allowedCalls.filter((each) => !isSame(each)), call],
    }))
  }

  /** Allows hosts in the following runs of the automation to which a conversation belongs. */
  allowHosts(conversationId: string, hosts: string[]): void {
    const automation = this.getAutomations().find((each) => each.conversationId === conversationId)
    if (automation)
      void this.change(automation.id, ({ allowedHosts = [] }) => ({
        allowedHosts: [...new Set([...allowedHosts, ...hosts])],
      }))
  }

  private change(id: string, changesOf: (automation: Automation) => Partial<Automation>): Promise<void> {
    return this.automations.change((list) =>
      list.map((each) => (each.id === id ? { ...each, ...changesOf(each) } : each)),
    )
  }

  private async runSchedules(startedAt: number, signal: AbortSignal): Promise<void> {
    while (!signal.aborted && !(await hydrateSettings()))
      await new Promise((resolve) => setTimeout(resolve, CHECK_INTERVAL_MS))
    if (signal.aborted) return
    await this.seed()
    this.followRuns()
    await this.correctStates()
    await this.recordMissedRuns(startedAt)
    if (signal.aborted) return
    this.seenUntil = startedAt - 1 // what was due earlier is skipped, except for intervals
    for (const each of this.getAutomations())
      if (isIntervalOverdue(each, handledUntil(each), startedAt)) this.due.add(each.id)
    this.schedule()
    const timer = setInterval(() => {
      this.followRuns()
      this.schedule()
    }, CHECK_INTERVAL_MS)
    await new Promise((resolve) => signal.addEventListener('abort', resolve))
    clearInterval(timer)
  }

  /** Adds the examples once, if the user has no list yet. */
  private async seed(): Promise<void> {
    if (this.automations.isThere() || getSetting(SEEDED) !== null) return
    setSetting(SEEDED, '1')
    await this.automations.change(() => DEMO_AUTOMATIONS)
  }

  /** Follows runs whose window was closed or reloaded, since their tasks may still be running. */
  private followRuns(): void {
    for (const log of this.getLogs())
      if (log.status === 'running')
        void this.whileRunning(log.autoId, () => this.settle(log, this.runner!.follow(log.taskId ?? '')))
  }

  /** Corrects the state of automations that seem to be running, but have no such run in the log. */
  private async correctStates(): Promise<void> {
    const isOutdated = ({ id, lastRunStatus }: Automation) =>
      lastRunStatus === 'running' &&
      !this.getLogs().some(({ autoId, status }) => autoId === id && status === 'running')
    if (!this.getAutomations().some(isOutdated)) return
    await this.automations.change((list) =>
      list.map((each) => (isOutdated(each) ? { ...each, lastRunStatus: 'failed' } : each)),
    )
  }

  /** Records which automations were due before `startedAt`, when no window could run them. */
  private async recordMissedRuns(startedAt: number): Promise<void> {
    const signedOutAt = Math.min(openedAt, Number(getSetting(signedOutKey())) || Infinity)
    const missed = this.getAutomations().flatMap((each): Automation[] => {
      const missedAt = lastMissedRun(each, handledUntil(each), startedAt)
      if (missedAt === undefined) return []
      const hasWaited = each.waitsSince !== undefined && missedAt <= each.waitsSince
      const missedBecause = hasWaited ? 'busy' : missedAt >= signedOutAt ? 'signedOut' : 'closed'
      return [{ ...each, missedAt, missedBecause }]
    })
    if (getSetting(signedOutKey()) !== null) removeSetting(signedOutKey())
    if (missed.length > 0 || this.getAutomations().some(({ waitsSince }) => waitsSince !== undefined))
      await this.automations.change((list) =>
        list.map((each) => ({
          ...(missed.find(({ id }) => id === each.id) ?? each),
          waitsSince: undefined,
        })),
      )
    if (missed.length > 0) this.notifyListeners({ kind: 'missed', automations: missed })
  }

  private notifyListeners(news: AutomationEvent): void {
    for (const listener of this.listeners) listener(news)
  }

  private schedule(): void {
    const now = Date.now()
    const { seenUntil } = this
    this.seenUntil = now
    for (const automation of this.getAutomations()) {
      // Another window may have run it since. The clock may have been set back.
      const from = Math.min(Math.max(seenUntil, handledUntil(automation)), now - 1) + 1
      const next = this.running.has(automation.id) ? null : computeNextRun(automation, from)
      if (next !== null && next <= now) this.due.add(automation.id)
    }
    this.runDue()
    for (const id of this.due)
      if (this.getAutomation(id)?.waitsSince === undefined) this.update(id, { waitsSince: now })
  }

  private runDue(): void {
    for (const id of this.due) {
      if (this.running.size >= MAX_AT_ONCE) return
      this.due.delete(id)
      if (this.getAutomation(id)?.status === 'active') void this.execute(id, 'scheduled')
    }
  }

  private async execute(id: string, trigger: AutomationLog['trigger']): Promise<void> {
    const automation = this.getAutomation(id)
    if (!automation || !this.runner || this.running.has(id)) return
    const { runner } = this
    this.due.delete(id) // the user has started it manually
    await this.whileRunning(id, async () => {
      const log = newLog(automation, trigger)
      void this.logs.change((list) => [log, ...list].slice(0, MAX_LOGS))
      const isHandled = { missedAt: undefined, missedBecause: undefined, waitsSince: undefined }
      this.update(id, { lastRun: log.startedAt, lastRunStatus: 'running', ...isHandled })
      const running = runner.run(automation, trigger, ({ homeId, ...place }) => {
        this.replaceLog(log.id, place)
        this.update(id, { conversationId: homeId })
      })
      await this.settle(log, running)
    })
  }

  /** Runs or follows an automation, unless this or another window does so already. */
  private async whileRunning(id: string, run: () => Promise<void>): Promise<void> {
    if (this.running.has(id)) return
    this.running.add(id)
    try {
      await navigator.locks.request(`automation ${id}`, { ifAvailable: true }, (lock) => lock && run())
    } finally {
      this.running.delete(id)
    }
    this.runDue()
  }

  /** Waits for the end of a run and records its result. */
  private async settle(log: AutomationLog, running: Promise<RunOutcome | undefined>): Promise<void> {
    const { id, autoId, startedAt, trigger } = log
    const outcome = await running.catch((error: unknown): RunOutcome => ({
      status: 'failed',
      output: `❌ 执行异常：${messageOf(error)}`,
    }))
    // The window that followed the run until now may have recorded its end.
    if (this.getLogs().some((each) => each.id === id && each.status !== 'running')) return
    const { status, output, isQuiet } = outcome ?? { status: 'failed', output: '运行被中断' }
    const shownOutput =
      output.slice(0, MAX_OUTPUT_LENGTH) || (status === 'failed' ? '❌ 执行失败' : '✅ 执行完成')
    this.replaceLog(id, { status, output: shownOutput, duration: formatDuration(Date.now() - startedAt) })
    // An interrupted run doesn't count as a failure.
    const hasFailed = trigger === 'scheduled' && outcome?.status === 'failed' && this.started !== undefined
    await this.change(autoId, (automation) => {
      const { runCount, failures = 0 } = automation
      const next = {
        ...automation,
        lastRun: startedAt,
        lastEnd: outcome ? Date.now() : automation.lastEnd,
        failures: status === 'success' ? 0 : failures + Number(hasFailed),
      }
      const isOn = hasFailed && automation.status === 'active'
      const isOver = isOn && (next.failures >= MAX_FAILURES || computeNextRun(next) === null)
      return {
        ...next,
        lastRunStatus: status,
        lastOutput: shownOutput,
        runCount: runCount + 1,
        ...(isOver && { status: 'failed' }),
      }
    })
    const automation = this.getAutomation(autoId)
    if (automation && this.started && !isQuiet && status !== 'cancelled')
      this.notifyListeners({ kind: 'ended', automation })
  }

  private replaceLog(id: string, changes: Partial<AutomationLog>): void {
    void this.logs.change((list) => list.map((each) => (each.id === id ? { ...each, ...changes } : each)))
  }
}

export const automationScheduler = new AutomationScheduler()

/** Returns the time until which all runs that were due have been started, skipped or reported as missed. */
const handledUntil = ({ createdAt, activeSince = 0, lastRun = 0, lastEnd = 0, missedAt = 0 }: Automation) =>
  Math.max(createdAt, activeSince, lastRun, lastEnd, missedAt)

/** Returns a number that makes ids unique, since several may be created in the same millisecond. */
const nextNumber = () => (lastNumber = (lastNumber + 1) % 1000)
let lastNumber = Math.floor(Math.random() * 1000)

function newLog(
  { id: autoId, name: autoName }: Automation,
  trigger: AutomationLog['trigger'],
): AutomationLog {
  const startedAt = Date.now()
  const fullTime = localTime(startedAt).replace('T', ' ')
  return {
    id: `log-${startedAt}-${nextNumber()}`,
    autoId,
    autoName,
    startedAt,
    timestamp: fullTime.slice(11),
    fullTime,
    status: 'running',
    output: '⏳ 正在执行…',
    duration: '进行中',
    trigger,
  }
}

function formatDuration(ms: number): string {
  const seconds = Math.round(ms / 1000)
  return seconds < 60 ? `${(ms / 1000).toFixed(1)}s` : `${Math.floor(seconds / 60)}m${seconds % 60}s`
}
