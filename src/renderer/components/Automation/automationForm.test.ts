/*
 * Tests the path from a form to an automation: initial values, validation, conversion and the
 * selection of days. Validation gets a fixed time as an argument, while the template test fakes
 * the system clock because newForm takes no time.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { automationFrom, newForm, problemOf, withDay, type AutomationForm } from './automationForm'
import { describeSchedule } from './describeAutomation'
import { AUTOMATION_TEMPLATES } from './templates'

// Undoes the fake system time of the template test, even if that test fails, so it can't leak into
// the next one.
afterEach(() => void vi.useRealTimers())

/**
 * A Friday, half a minute before 09:00. Without a zone in the string, the time is local, like the
 * times in the form.
 */
const now = new Date('2026-12-25T08:59:30').getTime()
/**
 * Starts from a form that passes validation, so each case only names the fields that should cause
 * its result.
 */
const form = (fields: Partial<AutomationForm>): AutomationForm => ({
  ...newForm(),
  name: '日报',
  prompt: '写日报',
  ...fields,
})

// Seven days after a Friday is a Friday again, so an interval of 7 days never meets the selected
// Monday. The reversed date range is accepted for a one-time run, which ignores dates, but refused
// for the default daily one.
it.each<[Partial<AutomationForm>, string | undefined]>([
  [{}, undefined],
  [{ name: ' ' }, '⚠️ 请填写任务名称和提示词'],
  [{ frequencyType: 'once' }, '⚠️ 请选择执行时间'],
  [{ frequencyType: 'once', onceDateTime: '2026-12-25T08:00' }, '⚠️ 执行时间已经过去'],
  [{ dateTo: '2026-12-24' }, '⚠️ 按这样的频率和日期，一次也不会运行'],
  [
    { frequencyType: 'interval', intervalNum: 7, intervalUnit: 'days', selectedDays: [1] },
    '⚠️ 按这样的频率和日期，一次也不会运行',
  ],
  [
    { frequencyType: 'once', onceDateTime: '2026-12-25T09:00', dateFrom: '2027-01-02', dateTo: '2027-01-01' },
    undefined,
  ],
  [{ dateFrom: '2027-01-02', dateTo: '2027-01-01' }, '⚠️ 结束日期早于开始日期'],
])('validates the form %o', (fields, problem) => {
  expect(problemOf(form(fields), now)).toBe(problem)
})

// The form keeps values for every frequency while the user switches between them. toEqual would
// fail on a leftover such as dailyTime in an interval, and the spaces around the workspace must be
// gone.
it('an automation only has the fields of its frequency', () => {
  const typed = form({
    onceDateTime: '2026-12-25T09:00',
    dateFrom: '2026-12-25',
    selectedDays: [1],
    workspace: ' /a ',
  })
  const dateRange = { from: '2026-12-25', to: '' }
  const common = { name: '日报', prompt: '写日报', workspace: '/a' }
  const made = (frequencyType: AutomationForm['frequencyType']) => automationFrom({ ...typed, frequencyType })
  expect(made('once')).toEqual({
    ...{ ...common, type: 'remind', frequencyType: 'once' },
    ...{ onceDateTime: '2026-12-25T09:00', dateRange: null },
  })
  expect(made('daily')).toEqual({
    ...{ ...common, type: 'cron', frequencyType: 'daily' },
    ...{ dailyTime: '09:00', selectedDays: [1], dateRange },
  })
  expect(made('interval')).toEqual({
    ...{ ...common, type: 'loop', frequencyType: 'interval' },
    ...{ intervalNum: 30, intervalUnit: 'minutes', selectedDays: [1], dateRange },
  })
})

it('a form starts empty, or with the values of its template', () => {
  // At 17:00 the meeting template's 16:30 has already passed, so its run must move to December 26.
  // problemOf reads the same faked clock through its default argument.
  vi.setSystemTime(new Date('2026-12-25T17:00'))
  expect(newForm()).toMatchObject({ name: '', prompt: '' })
  const schedules = AUTOMATION_TEMPLATES.map((template) => {
    const { title } = template
    expect(problemOf(newForm(template))).toBeUndefined()
    return [title, describeSchedule(automationFrom(newForm(template)))]
  })
  // toMatchObject checks these four titles and ignores the other templates, so adding a template
  // doesn't break the test.
  expect(Object.fromEntries(schedules)).toMatchObject({
    服务健康探活: '每 1 分钟',
    周报自动生成: '每天 10:00 · 仅周一',
    会议提醒: '单次 · 2026-12-26 16:30',
    日报提醒: '每天 18:00',
  })
})

// Covers adding a day in sorted order, removing one, and removing the last, which brings back the
// whole week.
it('at least one day is always selected', () => {
  expect(withDay([1, 3], 2)).toEqual([1, 2, 3])
  expect(withDay([1, 3], 3)).toEqual([1])
  expect(withDay([1], 1)).toEqual([0, 1, 2, 3, 4, 5, 6])
})
