/*
 * Holds the logic of the form for a new automation, apart from its display. newForm fills in
 * defaults and template values, withDay edits the selected days, problemOf validates, and
 * automationFrom turns the result into the automation to store. problemOf itself calls
 * automationFrom, so it checks the schedule that would really be created.
 */
import { nextTimeOfDay, type Automation, type IntervalUnit } from '../../stores/automations/automation'
import { computeNextRun } from '../../stores/automations/computeNextRun'
import type { NewAutomation } from '../../stores/automations/automationScheduler'
import type { AutomationTemplate } from './templates'
import { WEEKDAYS } from './describeAutomation'

/**
 * The numbers 0 to 6, with 0 for Sunday as in Date.getDay. Forms share this array, so a change to
 * the days must make a new one, as withDay does.
 */
const allDays = WEEKDAYS.map((_, day) => day)
const MINUTE = 60_000
const TYPES = { once: 'remind', daily: 'cron', interval: 'loop' } as const

/** The values of the form for a new automation. */
export interface AutomationForm {
  name: string
  workspace: string
  prompt: string
  frequencyType: Automation['frequencyType']
  dailyTime: string
  selectedDays: number[]
  intervalNum: number
  intervalUnit: IntervalUnit
  /**
   * A local date and time such as "2026-12-25T09:00", or empty until one is chosen.
   */
  onceDateTime: string
  /**
   * A date such as "2026-12-25". If this or dateTo is empty, the range is open on that side.
   */
  dateFrom: string
  dateTo: string
}

/** Returns the form's initial values. */
export function newForm(template?: AutomationTemplate): AutomationForm {
  // The template's schedule is spread last, so it overrides the defaults and leaves the fields it
  // doesn't mention.
  const form: AutomationForm = {
    name: template?.title ?? '',
    workspace: '',
    prompt: template?.prompt ?? '',
    frequencyType: 'daily',
    dailyTime: '09:00',
    selectedDays: allDays,
    intervalNum: 30,
    intervalUnit: 'minutes',
    onceDateTime: '',
    dateFrom: '',
    dateTo: '',
    ...template?.schedule,
  }
  // Templates can't contain a fixed date, so a one-time template gets the next occurrence of its
  // dailyTime. At 17:00, a time of 16:30 means tomorrow.
  return form.frequencyType === 'once' ? { ...form, onceDateTime: nextTimeOfDay(form.dailyTime) } : form
}

/** Adds or removes a day. Removing the last one selects all days. */
export function withDay(days: number[], day: number): number[] {
  // toSorted compares as text by default, which is correct for the single digits 0 to 6. Both
  // branches return a new array.
  const changed = days.includes(day) ? days.filter((each) => each !== day) : [...days, day].toSorted()
  return changed.length > 0 ? changed : allDays
}

/** Returns why an automation can't be created from the form; undefined if it can. */
export function problemOf(form: AutomationForm, now: number = Date.now()): string | undefined {
  const { frequencyType, onceDateTime, dateFrom, dateTo } = form
  if (!form.name.trim() || !form.prompt.trim()) return '⚠️ 请填写任务名称和提示词'
  // An interval needs no time of day, so a non-empty word stands in to pass the next check.
  const time = { once: onceDateTime, daily: form.dailyTime, interval: 'always' }[frequencyType]
  if (!time) return '⚠️ 请选择执行时间'
  // The chosen time has no seconds, so the current minute has already begun. With a minute of
  // leeway, 08:59 is still accepted at 08:59:30. Returning here also skips the date range, which
  // one-time runs don't use.
  if (frequencyType === 'once')
    return new Date(onceDateTime).getTime() < now - MINUTE ? '⚠️ 执行时间已经过去' : undefined
  // Dates in this format sort as text in calendar order. An empty dateFrom sorts before any date,
  // so an end date alone passes.
  if (dateTo && dateTo < dateFrom) return '⚠️ 结束日期早于开始日期'
  // The id and the other added fields only complete the type for computeNextRun. This object is
  // thrown away after the check.
  const made: Automation = { ...automationFrom(form), id: '', status: 'active', createdAt: now, runCount: 0 }
  return computeNextRun(made, now) === null ? '⚠️ 按这样的频率和日期，一次也不会运行' : undefined
}

/**
 * Copies only the fields of the chosen frequency. Spreading false adds nothing, so the others are
 * absent rather than undefined, and an empty workspace is left out too.
 */
export function automationFrom(form: AutomationForm): NewAutomation {
  const { frequencyType, dailyTime, selectedDays, intervalNum, intervalUnit, onceDateTime } = form
  const { dateFrom: from, dateTo: to } = form
  const prompt = form.prompt.trim()
  const workspace = form.workspace.trim()
  return {
    name: form.name.trim(),
    prompt,
    type: TYPES[frequencyType],
    frequencyType,
    ...(frequencyType === 'daily' && { dailyTime }),
    ...(frequencyType === 'interval' && { intervalNum, intervalUnit }),
    ...(frequencyType === 'once' ? { onceDateTime } : { selectedDays }),
    dateRange: frequencyType !== 'once' && (from || to) ? { from, to } : null,
    ...(workspace && { workspace }),
  }
}
