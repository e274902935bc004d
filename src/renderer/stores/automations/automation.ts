import type { AllowedCall } from '../../../shared/agent/taskRequest'

/** A task that runs on a schedule or on demand. */
export interface Automation {
  id: string
  name: string
  /** The goal of each run. */
  prompt: string
  type: 'loop' | 'cron' | 'remind'
  frequencyType: 'once' | 'daily' | 'interval'
  /** "HH:MM", local. */
  dailyTime?: string
  /** 0 is Sunday; none means all. */
  selectedDays?: number[]
  intervalNum?: number
  intervalUnit?: IntervalUnit
  /** "YYYY-MM-DDTHH:MM", local. */
  onceDateTime?: string
  /** Local dates, "YYYY-MM-DD", either of which may be empty. */
  dateRange?: { from: string; to: string } | null
  workspace?: string
  /** "cancelled": one that was to run once, and was switched off. */
  status: 'active' | 'paused' | 'cancelled' | 'failed'
  createdAt: number
  /** When the schedule was switched on again: what came due while it was off doesn't run. */
  activeSince?: number
  /** How many scheduled runs in a row have failed. */
  failures?: number
  /** The latest time at which it didn't run because the program was closed. */
  missedAt?: number
  /** When the latest run began. */
  lastRun?: number
  lastRunStatus?: RunStatus
  lastOutput?: string
  runCount: number
  /** The conversation in which its runs follow each other. */
  conversationId?: string
  /** What the user has allowed in a run by hand: runs that the schedule begins ask nobody. */
  allowedCalls?: AllowedCall[]
}

export type IntervalUnit = 'minutes' | 'hours' | 'days'
/** "waiting": the run has ended with a question to the user. "cancelled": the user has stopped it. */
export type RunStatus = 'running' | 'success' | 'waiting' | 'failed' | 'cancelled'

/** What is told of one run. */
export interface AutomationLog {
  id: string
  autoId: string
  autoName: string
  startedAt: number
  /** "HH:MM:SS", local. */
  timestamp: string
  /** "YYYY-MM-DD HH:MM:SS", local. */
  fullTime: string
  status: RunStatus
  output: string
  duration: string
  trigger: 'scheduled' | 'manual'
  /** Where the run can be read, once it has begun. */
  conversationId?: string
  taskId?: string
}

/** "YYYY-MM-DDTHH:MM:SS", local. */
export const localTime = (time: number): string =>
  new Date(time - new Date(time).getTimezoneOffset() * 60_000).toISOString().slice(0, 19)

/** Returns when it is "HH:MM" next, as "YYYY-MM-DDTHH:MM", local. */
export function nextTimeOfDay(timeOfDay: string, now: number = Date.now()): string {
  const [today, tomorrow] = [now, now + 86_400_000].map((day) => `${localTime(day).slice(0, 11)}${timeOfDay}`)
  return new Date(today!).getTime() > now ? today! : tomorrow!
}
