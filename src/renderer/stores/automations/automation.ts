import type { AllowedCall } from '../../../shared/agent/taskRequest'

/** A task that runs on a schedule or on demand. */
export interface Automation {
  id: string
  name: string
  /** The instruction for each run. */
  prompt: string
  type: 'loop' | 'cron' | 'remind'
  frequencyType: 'once' | 'daily' | 'interval'
  /** "HH:MM" in local time. */
  dailyTime?: string
  /** 0 is Sunday. Without any, it runs on all days. */
  selectedDays?: number[]
  intervalNum?: number
  intervalUnit?: IntervalUnit
  /** "YYYY-MM-DDTHH:MM" in local time. */
  onceDateTime?: string
  /** Local dates as "YYYY-MM-DD". An empty one sets no limit. */
  dateRange?: { from: string; to: string } | null
  workspace?: string
  /** "cancelled" is a one-time automation that was switched off. */
  status: 'active' | 'paused' | 'cancelled' | 'failed'
  createdAt: number
  /** When the automation was last switched on. Runs that were due before then are skipped. */
  activeSince?: number
  /** The number of scheduled runs that have failed in a row. */
  failures?: number
  /** The latest scheduled time at which it could not run, and why. Entries of earlier versions have no reason. */
  missedAt?: number
  missedBecause?: 'closed' | 'signedOut' | 'busy'
  /** Since when it has been due while others are still running. */
  waitsSince?: number
  /** When the latest run started and ended. */
  lastRun?: number
  lastEnd?: number
  lastRunStatus?: RunStatus
  lastOutput?: string
  runCount: number
  /** The conversation that contains all its runs. */
  conversationId?: string
  /** Calls that the user has allowed in a manual run. Scheduled runs can't ask. */
  allowedCalls?: AllowedCall[]
  /** Hosts to which the commands of all runs may connect. */
  allowedHosts?: string[]
}

export type IntervalUnit = 'minutes' | 'hours' | 'days'
/** "waiting": the run ended with a question to the user. "cancelled": the user stopped it. */
export type RunStatus = 'running' | 'success' | 'waiting' | 'failed' | 'cancelled'

/** The log entry of one run. */
export interface AutomationLog {
  id: string
  autoId: string
  autoName: string
  startedAt: number
  /** "HH:MM:SS" in local time. */
  timestamp: string
  /** "YYYY-MM-DD HH:MM:SS" in local time. */
  fullTime: string
  status: RunStatus
  output: string
  duration: string
  trigger: 'scheduled' | 'manual'
  /** The run's conversation and task, once it has started. */
  conversationId?: string
  taskId?: string
}

/** Returns a time as "YYYY-MM-DDTHH:MM:SS" in local time. */
export const localTime = (time: number): string =>
  new Date(time - new Date(time).getTimezoneOffset() * 60_000).toISOString().slice(0, 19)

/** Returns the next time at which the clock shows "HH:MM", as "YYYY-MM-DDTHH:MM" in local time. */
export function nextTimeOfDay(timeOfDay: string, now: number = Date.now()): string {
  const [today, tomorrow] = [now, now + 86_400_000].map((day) => `${localTime(day).slice(0, 11)}${timeOfDay}`)
  return new Date(today!).getTime() > now ? today! : tomorrow!
}
