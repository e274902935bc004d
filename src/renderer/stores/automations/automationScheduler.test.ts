/*
 * Takes the scheduler through whole window lifetimes on a fake clock, with a runner whose runs
 * last until the test ends them. `openPage` sets up a window, loads the scheduler and starts it,
 * while the storage is created once per test, so a later `openPage` finds the automations and logs
 * that an earlier one left. Tests begin at 08:59:40, twenty seconds before the daily automations
 * are due, and time moves only when a test advances the timers or sets the clock.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { createTestStorage, openTestWindow } from '../../storage/testStorage'
import type { Automation } from './automation'
import type { AutomationEvent, AutomationRunner, RunOutcome } from './automationScheduler'

const DATABASE = 'quorvel_settings_db'
let storage: ReturnType<typeof createTestStorage>

beforeEach(() => {
  vi.unstubAllGlobals()
  vi.useFakeTimers({ now: new Date('2026-12-25T08:59:40') })
  storage = createTestStorage()
})
afterEach(() => vi.useRealTimers())

/** Opens a window whose automation runs end when the test calls `end`. */
async function openPage({
  address = '',
  follow = async () => undefined,
  request,
}: { address?: string; follow?: AutomationRunner['follow']; request?: unknown } = {}) {
  openTestWindow()
  vi.stubGlobal('location', { search: address })
  if (request) vi.stubGlobal('navigator', { locks: { request } })
  // Imported after the clock and the globals are replaced, because the module reads the time while
  // it loads.
  const { automationScheduler: scheduler } = await import('./automationScheduler')
  const runs = new Map<string, (outcome: RunOutcome) => void>()
  const runner: AutomationRunner = {
    follow,
    run: ({ name }, _, onBegun) => {
      const conversationId = `conv of ${name}`
      // Reports the place at once, so the log entry has its `taskId` while the run is still
      // pending. A later page hands that id to `follow`.
      onBegun({ conversationId, taskId: `task of ${name}`, homeId: conversationId })
      return new Promise((resolve) => runs.set(name, resolve))
    },
  }
  const news: AutomationEvent[] = []
  scheduler.onEvent((each) => void news.push(each))
  scheduler.start(runner)
  // Gives `runSchedules` time to get through its awaited steps and set its interval timer.
  await vi.advanceTimersByTimeAsync(100)
  return {
    scheduler,
    news,
    isRunning: () => [...runs.keys()],
    async end(name: string, outcome: RunOutcome = { status: 'success', output: '好了' }) {
      runs.get(name)?.(outcome)
      runs.delete(name)
      await vi.advanceTimersByTimeAsync(100)
    },
    named: (name: string) => scheduler.getAutomations().find((each) => each.name === name),
    told: () => scheduler.getLogs().map(({ autoName, status, output }) => [autoName, status, output]),
    async close() {
      scheduler.stop()
      window.dispatchEvent(new Event('pagehide'))
      await vi.advanceTimersByTimeAsync(1000)
    },
  }
}

/**
 * One check interval of the scheduler. After `openPage`, the first pass ends at about 08:59:55 and
 * the second at 09:00:10, so an automation for 09:00 starts during the second.
 */
const pass = () => vi.advanceTimersByTimeAsync(15_000)
const daily = (name: string): Omit<Automation, 'id' | 'status' | 'createdAt' | 'runCount'> => ({
  ...{ name, prompt: name, type: 'cron', frequencyType: 'daily', dailyTime: '09:00' },
})

it('runs automations that are due together three at a time, each once', async () => {
  const { scheduler, isRunning, end, named, told } = await openPage()
  const names = ['一', '二', '三', '四', '五', '六']
  for (const name of names) scheduler.create(daily(name))
  await pass()
  expect(isRunning()).toEqual([])
  await pass()
  // New automations go to the head of the list, and due ones are started in list order. So the
  // last three created run first, and the others wait.
  expect(isRunning()).toEqual(['六', '五', '四'])
  expect(named('三')!.waitsSince).toBeDefined()
  // A manual run ignores the limit of three, so four run at once. It also takes 三 out of the
  // waiting ones, or 三 would run a second time when a place becomes free.
  void scheduler.runNow(named('三')!.id)
  await vi.advanceTimersByTimeAsync(0)
  await pass()
  for (const name of names.toReversed()) {
    expect(isRunning().length).toBeLessThanOrEqual(4)
    await end(name)
  }
  await pass()
  expect(isRunning()).toEqual([])
  expect(told()).toHaveLength(6)
  for (const name of names)
    expect(named(name)).toMatchObject({ status: 'active', lastRunStatus: 'success', runCount: 1 })
})

it('reports a failed run and doesn’t change its schedule', async () => {
  const { scheduler, end, named, told } = await openPage()
  for (const name of ['甲', '乙', '丙']) scheduler.create(daily(name))
  await vi.advanceTimersByTimeAsync(0)
  void scheduler.runNow(named('甲')!.id)
  await end('甲', { status: 'failed', output: '❌ 没有网络' })
  expect(named('甲')).toMatchObject({ status: 'active', lastRunStatus: 'failed', lastOutput: '❌ 没有网络' })
  await pass()
  await pass()
  // Pauses 丙 in the middle of its run. `settle` applies the result to the automation as it is
  // stored by then, not to the copy with which the run began, so the pause is kept.
  scheduler.toggle(named('丙')!.id)
  await end('丙')
  expect(named('丙')).toMatchObject({ status: 'paused', lastRunStatus: 'success' })
  await end('乙', { status: 'failed', output: '' })
  expect(named('乙')).toMatchObject({ status: 'active', lastRunStatus: 'failed' })
  expect(told()).toContainEqual(['乙', 'failed', '❌ 执行失败'])
})

it('three failed runs in a row stop a schedule, and every run is reported', async () => {
  const { scheduler, end, isRunning, news } = await openPage()
  scheduler.create({ ...daily('一'), frequencyType: 'interval', intervalNum: 1, intervalUnit: 'minutes' })
  const failed: RunOutcome = { status: 'failed', output: '❌ 429' }
  // The failure count goes 1, 2, 0, 1, 2, 3. The success resets it; otherwise the fourth outcome
  // would already stop the schedule.
  const outcomes: RunOutcome[] = [
    failed,
    failed,
    { status: 'success', output: '好了' },
    failed,
    failed,
    failed,
  ]
  for (const outcome of outcomes) {
    // Covers the interval of one minute plus one check of 15 seconds.
    await vi.advanceTimersByTimeAsync(75_000)
    expect(isRunning()).toEqual(['一'])
    await end('一', outcome)
  }
  await vi.advanceTimersByTimeAsync(150_000)
  expect(isRunning()).toEqual([])
  expect(news.map((each) => each.kind === 'ended' && each.automation.status)).toEqual([
    ...Array.from({ length: 5 }, () => 'active'),
    'failed',
  ])
})

it('reports once which runs were missed while the program was closed', async () => {
  const before = await openPage()
  before.scheduler.create(daily('日报'))
  // Day 1 is Monday. None passes between Friday the 25th and Sunday the 27th, so 周报 misses
  // nothing.
  before.scheduler.create({ ...daily('周报'), selectedDays: [1] })
  await before.close()
  // By now 09:00 has passed on three days, but only the latest is recorded, and one event reports
  // it.
  vi.setSystemTime(new Date('2026-12-27T10:00'))
  const after = await openPage()
  expect(after.isRunning()).toEqual([])
  expect(after.news).toMatchObject([{ kind: 'missed', automations: [{ name: '日报' }] }])
  expect(after.named('日报')).toMatchObject({
    missedAt: new Date('2026-12-27T09:00').getTime(),
    missedBecause: 'closed',
  })
  await after.close()

  // The recorded `missedAt` counts as handled, so the same run isn't found again at the next
  // start.
  const again = await openPage()
  expect(again.news).toEqual([])
  void again.scheduler.runNow(again.named('日报')!.id)
  await again.end('日报')
  expect(again.named('日报')).toMatchObject({ status: 'active', lastRunStatus: 'success' })
  expect(again.named('日报')?.missedAt).toBeUndefined()
})

it('says whether a run was missed because the user was signed out, or others were still running', async () => {
  const before = await openPage()
  for (const name of ['四', '三', '二', '一']) before.scheduler.create(daily(name))
  before.scheduler.create({ ...daily('五'), dailyTime: '09:30' })
  await pass()
  await pass()
  expect(before.isRunning()).toHaveLength(3)
  before.scheduler.signOut()
  await before.close()
  vi.setSystemTime(new Date('2026-12-25T10:00'))
  const after = await openPage()
  // 四 was due at 09:00 and was already waiting for a place, which takes precedence over the
  // sign-out. 五 was due at 09:30, after the sign-out at about 09:00:10. The other three had
  // started, so they have no reason.
  const reasons = after.scheduler.getAutomations().map(({ name, missedBecause }) => [name, missedBecause])
  expect(reasons.filter(([, reason]) => reason)).toEqual([
    ['五', 'signedOut'],
    ['四', 'busy'],
  ])
})

it('follows a run after a page reload, and allows restarting an interrupted one', async () => {
  const before = await openPage()
  for (const name of ['断了', '还在做']) before.scheduler.create(daily(name))
  await pass()
  await pass()
  expect(before.isRunning()).toHaveLength(2)
  await before.close()

  let end: (outcome: RunOutcome) => void = () => {}
  // An undefined outcome means that the run was interrupted: it is logged as failed, but isn't
  // counted towards stopping the schedule. The other promise stays pending, like a task that
  // survived the reload.
  const after = await openPage({
    follow: async (taskId) =>
      taskId === 'task of 断了' ? undefined : new Promise((resolve) => (end = resolve)),
  })
  expect(after.told()).toEqual([
    ['断了', 'failed', '运行被中断'],
    ['还在做', 'running', '⏳ 正在执行…'],
  ])
  expect(after.named('断了')).toMatchObject({ status: 'active', lastRunStatus: 'failed' })
  expect(after.news).toMatchObject([{ kind: 'ended', automation: { name: '断了' } }])
  void after.scheduler.runNow(after.named('断了')!.id)
  void after.scheduler.runNow(after.named('还在做')!.id)
  await pass()
  // 还在做 is still being followed, so `runNow` doesn't start it again. The list holds only what this
  // page's own runner was asked to run.
  expect(after.isRunning()).toEqual(['断了'])
  end({ status: 'success', output: '做完了' })
  await pass()
  expect(after.told()).toContainEqual(['还在做', 'success', '做完了'])
})

it('adds examples to an empty list once, and never replaces the user’s list', async () => {
  const first = await openPage()
  expect(first.scheduler.getAutomations().map(({ status }) => status)).toEqual(['paused', 'paused', 'paused'])
  for (const { id } of first.scheduler.getAutomations()) first.scheduler.remove(id)
  await first.close()
  const second = await openPage()
  expect(second.scheduler.getAutomations()).toEqual([])
  second.scheduler.create(daily('我的'))
  await second.close()

  // Until the settings can be loaded, `runSchedules` tries again every 15 seconds and adds no
  // examples. What is created meanwhile must be added to the stored list, not replace it.
  storage.failures.open = true
  const third = await openPage()
  third.scheduler.create(daily('新的'))
  await pass()
  storage.failures.open = false
  await pass()
  await pass()
  expect(third.scheduler.getAutomations().map(({ name }) => name)).toEqual(['新的', '我的'])
})

it('backs up an unreadable list before replacing it', async () => {
  // The JSON is cut off, so the list counts as absent. Without the second setting, the examples
  // would be added too, and the list would have more than one item.
  storage.put(DATABASE, 'settings', { quorvel_automations: '[{"id":"a"', quorvel_automations_seeded_v1: '1' })
  const page = await openPage()
  page.scheduler.create(daily('新的'))
  await page.close()
  expect(page.scheduler.getAutomations()).toHaveLength(1)
  expect(storage.read(DATABASE, 'settings', 'quorvel_automations_unreadable')).toBe('[{"id":"a"')
})

it('users of the same machine don’t see each other’s automations', async () => {
  let id = 'a'
  // `id` is read at each call, so assigning it later switches the user without reloading the
  // scheduler.
  vi.doMock('../../services/session/authSession', () => ({ getCurrentUser: () => ({ id }) }))
  const { scheduler, end } = await openPage()
  scheduler.create(daily('甲的'))
  await vi.advanceTimersByTimeAsync(0)
  void scheduler.runNow(scheduler.getAutomations()[0]!.id)
  await end('甲的')
  id = 'b'
  expect([scheduler.getAutomations(), scheduler.getLogs()]).toEqual([[], []])
  scheduler.create(daily('乙的'))
  // Removes only what belongs to b, since `StoredList.change` passes the edit just the user's own
  // items and puts the others back.
  await scheduler.removeAll()
  id = 'a'
  expect(scheduler.getAutomations().map(({ name }) => name)).toContain('甲的')
  expect(scheduler.getLogs()).toHaveLength(1)
  vi.doUnmock('../../services/session/authSession')
})

it('lets another window take over whenever it is stopped, even while it is starting', async () => {
  const { scheduler, close } = await openPage()
  await close()
  let isHeld = false
  const request = async (_: string, __: object, hold: () => Promise<void>) => {
    isHeld = true
    await hold()
    isHeld = false
  }
  vi.stubGlobal('navigator', { locks: { request } })
  // Each round stops the scheduler one microtask later, so that the abort falls between different
  // steps of `runSchedules`. An abort listener that is added after the abort never fires, so the
  // lock would stay held if a step went on without checking the signal first.
  for (let turns = 0; turns < 30; turns++) {
    scheduler.start({} as AutomationRunner)
    for (let turn = 0; turn < turns; turn++) await Promise.resolve()
    scheduler.stop()
    await vi.advanceTimersByTimeAsync(100)
    expect(isHeld).toBe(false)
  }
})

it('another window takes over the schedules, and runs nothing twice', async () => {
  const held = new Map<string, Promise<unknown>>()
  const request = async (name: string, { ifAvailable }: LockOptions, hold: (lock: unknown) => unknown) => {
    if (ifAvailable && held.has(name)) return hold(null)
    // Checks again after each wait, because another waiter may have taken the lock first.
    while (held.has(name)) await held.get(name)
    const end = Promise.resolve(hold({}))
    held.set(name, end)
    await end
    held.delete(name)
  }
  const main = await openPage({ request })
  main.scheduler.create(daily('一'))
  main.scheduler.create({ ...daily('二'), dailyTime: '09:01' })
  const editor = await openPage({ request, address: '?mode=editor' })
  await vi.advanceTimersByTimeAsync(45_000)
  expect([main.isRunning(), editor.isRunning()]).toEqual([['一'], []])
  // The main window holds the lock of this automation, so the editor gets null instead of a lock
  // and neither runs nor logs anything.
  void editor.scheduler.runNow(editor.named('一')!.id)
  await main.end('一')
  await main.close()
  // The editor now holds the schedule lock. It checks from the time of its own `start`, not from
  // when it got the lock, so nothing due in between is lost. 一 is skipped because its stored
  // `lastEnd` is later than 09:00, and 二 starts at the first check after 09:01.
  await vi.advanceTimersByTimeAsync(60_000)
  expect([main.isRunning(), editor.isRunning()]).toEqual([[], ['二']])
  await editor.end('二')
  expect(editor.told().map(([name]) => name)).toEqual(['二', '一'])
  expect(editor.news).toMatchObject([{ kind: 'ended', automation: { name: '二' } }])
})
