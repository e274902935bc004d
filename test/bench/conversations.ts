/*
 * Compares how the program behaves with a small stored history, with many conversations and with
 * long ones. Each measurement starts the program twice: the first start registers a user and
 * connects the model, and the second one finds a history that was written straight into the
 * database folder in between. The four timings then run one after another in the same page, and
 * the later ones use the conversation that the earlier ones left open. Starting and opening are
 * judged by what they take beyond the small history, typing and sending by their longest pause
 * alone.
 */
import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import type { Page } from 'puppeteer-core'
import { ModelService } from '../modelService'
import { Program } from '../program'
import { connectModel, register } from '../user'
import { median, report } from './figures'

/**
 * Must stay below the smallest number of conversations, because run 4 opens conversation 5.
 */
const runs = 5
/** The number of conversations that are opened. All their answers come from tasks. */
const withTasks = 10
/**
 * A sentence of 20 characters, repeated to 300.
 */
const text = '春天的早晨，市场里很热闹，人们互相问好。'.repeat(15)

interface History {
  conversations: number
  /** The number of messages in each conversation. */
  messages: number
}

/** Milliseconds until something is shown, and the longest time for which the page was blocked meanwhile. */
interface Figures {
  /**
   * Counted from the reload of the page, not from the start of the process.
   */
  start: number
  opening: number
  typing: number
  sending: number
}

/** Measures how frequent actions slow down with the amount of stored data. */
export async function measureConversations(): Promise<boolean> {
  // The baseline. Ten conversations are the least that work here, because reload waits for ten
  // rows in the sidebar.
  const few = await measure({ conversations: 10, messages: 10 })
  const many = await measure({ conversations: 5000, messages: 10 })
  const long = await measure({ conversations: 10, messages: 5000 })
  // Only start and opening subtract the baseline: 900 ms against 700 ms counts as 200 ms.
  const more = (what: string, figures: Figures, bounds: Figures) => [
    report(`${what}：启动后看到对话，多用`, figures.start - few.start, bounds.start, 'ms'),
    report(`${what}：打开另一个对话，多用`, figures.opening - few.opening, bounds.opening, 'ms'),
    report(`${what}：打字时的最长停顿`, figures.typing, bounds.typing, 'ms'),
    report(`${what}：发送时的最长停顿`, figures.sending, bounds.sending, 'ms'),
  ]
  // The array is complete before every() looks at it, so all eight values are printed even if the
  // first one is over its limit.
  return [
    ...more('5000 个对话', many, { start: 300, opening: 50, typing: 50, sending: 50 }),
    ...more('5000 条消息', long, { start: 300, opening: 50, typing: 50, sending: 50 }),
  ].every(Boolean)
}

async function measure(history: History): Promise<Figures> {
  const model = await ModelService.start()
  model.play([{ text: '好的，记住了。' }])
  const { environment } = model
  // Reassigned by the second start, so that the finally block discards whichever program was
  // started last.
  let program = await Program.start({ environment })
  try {
    await register(program.page)
    await connectModel(program.page)
    // Names conv-0 as the last conversation in both the page's storage and the settings. Its
    // record is written only after the program has quit. The key has the form prefix:id, so the
    // part after the colon is the user's id, which the written records need.
    const userId = await program.page.evaluate(async () => {
      const key = Object.keys(localStorage).find((key) => key.startsWith('quorvel_last_active_conv:'))!
      localStorage.setItem(key, 'conv-0')
      const id = key.split(':')[1]!
      const changedAt = Date.now() + 1000
      await hostApi.database.create('settings', { id: `last_conversation:${id}`, value: 'conv-0', changedAt })
      return id
    })
    // The files are written while no program is running, and the next start uses the same home
    // folder.
    await program.quit()
    writeHistory(join(program.home, 'data/database'), userId, history)
    program = await Program.start({ home: program.home, environment })
    const { page } = program
    // The properties are awaited in this order. Opening ends at conversation 5, which then
    // receives the typing. Nothing here clears the composer between the typing runs, so their text
    // adds up and goes out with the first message.
    const figures = {
      start: await repeat(() => reload(page)),
      opening: await repeat((run) => openConversation(page, run + 1)),
      typing: await repeat(() => longestBlock(page, () => type(page, '今天天气怎么样，适合出门吗'))),
      sending: await repeat(() => longestBlock(page, () => send(page))),
    }
    console.log(`${history.conversations} 个对话，各 ${history.messages} 条消息：`, figures)
    return figures
  } finally {
    await program.discard()
    await model.stop()
  }
}

/**
 * Runs are strictly sequential, so they don't slow each other down. With five runs the result is
 * the third smallest value, rounded to whole milliseconds.
 */
async function repeat(measure: (run: number) => Promise<number>): Promise<number> {
  const values: number[] = []
  for (let run = 0; run < runs; run++) values.push(await measure(run))
  return Math.round(median(values))
}

function writeHistory(database: string, userId: string, { conversations, messages }: History): void {
  // The slash in an id such as user/conv-0 would otherwise name a subfolder. It is encoded, which
  // gives the single file user%2fconv-0.json.
  const write = (collection: string, record: { id: string }) =>
    writeFileSync(
      join(database, collection, `${record.id.replace('/', '%2f')}.json`),
      JSON.stringify({ ...record, createdAt: '2025-01-01', updatedAt: '2025-01-01' }),
    )
  for (const collection of ['conversations', 'agent_tasks'])
    mkdirSync(join(database, collection), { recursive: true })
  // The newest conversation, conv-0, is 1e9 ms old, about 11.6 days. Each further one is 1e6 ms
  // older, and messages are 1 ms apart, so even 5000 messages span just 5 seconds and never reach
  // into the next conversation's time.
  const last = Date.now() - 1e9
  for (let at = 0; at < conversations; at++) {
    const id = `conv-${at}`
    const createdAt = last - at * 1e6
    // Even indexes are the user's messages, odd ones the answers. An answer gets a task file only
    // in the first ten conversations: 5 per conversation with 10 messages, 2500 with 5000.
    const list = Array.from({ length: messages }, (_, index) => {
      const message = { id: `m-${index}`, content: text, timestamp: createdAt + index }
      if (index % 2 === 0) return { ...message, role: 'user' }
      const taskId = `task-${at}-${index}`
      if (at < withTasks) write('agent_tasks', taskRecord(taskId, id))
      const agentPhaseData = { taskId, status: 'completed', goal: text, steps: [] }
      return { ...message, role: 'assistant', ...(at < withTasks && { agentPhaseData }) }
    })
    const conversation = { id, title: `对话 ${at}`, createdAt, mode: 'chat', messages: list }
    // The cast is needed because write declares only an id. It spreads the whole record, so the
    // other fields are stored too.
    write('conversations', { id: `${userId}/${id}`, userId, conversation } as { id: string })
  }
}

const taskRecord = (id: string, conversationId: string) => ({
  id,
  conversationId,
  title: '',
  goal: text,
  status: 'completed',
  result: text,
  steps: [
    {
      id: 's',
      type: 'stream',
      content: text,
      timestamp: 1,
      metadata: { streamGroupId: 'g', isStreaming: false },
    },
  ],
  toolCallsCount: 0,
  shape: 1,
})

/** Reloads the page. Returns the time until the last conversation is shown and the others are listed. */
async function reload(page: Page): Promise<number> {
  await page.reload()
  // The condition's last operand is the page's own clock, which starts at zero with the reload.
  // The value is therefore taken in the frame that meets the condition, and the way back to this
  // process adds nothing.
  const shown = await page.waitForFunction(
    () =>
      document.querySelector('.row-text') &&
      document.querySelectorAll('.sidebar-conversations .list-row').length >= 10 &&
      performance.now(),
    { polling: 'raf' },
  )
  // Runs after the time was taken, so it doesn't count. It keeps leftover work out of the next
  // measurement.
  await wait(1500) // time for the page's background work
  return Number(await shown.jsonValue())
}

function openConversation(page: Page, at: number): Promise<number> {
  return page.evaluate(async (title) => {
    // Titles are compared as a whole, so that 对话 1 doesn't match 对话 10. The result is checked once
    // per frame, with the clock in the page.
    const rows = [...document.querySelectorAll<HTMLElement>('.sidebar-conversations .list-row > button')]
    const start = performance.now()
    rows.find((row) => row.textContent === title)?.click()
    const isShown = () =>
      document.querySelector('.chat-title h1')?.textContent === title && document.querySelector('.row-text')
    while (!isShown()) await new Promise((next) => requestAnimationFrame(next))
    return performance.now() - start
  }, `对话 ${at}`)
}

const type = (page: Page, text: string) => page.type('.composer textarea', text, { delay: 30 })

/**
 * Used as a watched action, so the final wait is watched as well, and pauses while the
 * conversation is stored count.
 */
async function send(page: Page): Promise<void> {
  await type(page, '好')
  await page.keyboard.press('Enter')
  await page.waitForSelector('.row-said::-p-text(好)')
  await page.waitForSelector('.composer-stop', { hidden: true })
  await wait(1000) // time for storing the conversation
}

/** Returns the longest time in milliseconds for which the page was blocked during an action. */
async function longestBlock(page: Page, act: () => Promise<void>): Promise<number> {
  // The handle keeps the object in the page, where the timer chain goes on updating it after this
  // call has returned. A blocked page delays the next look: looks at 100, 104 and 190 ms give 86.
  // Even an idle page gives a few milliseconds, as browsers delay nested timers.
  const watch = await page.evaluateHandle(() => {
    const watch = { longest: 0, isOver: false }
    let last = performance.now()
    const look = () => {
      const now = performance.now()
      watch.longest = Math.max(watch.longest, now - last)
      last = now
      if (!watch.isOver) setTimeout(look)
    }
    look()
    return watch
  })
  await act()
  return watch.evaluate((watch) => {
    // Ends the timer chain at its next look, so that chains from earlier runs don't pile up.
    watch.isOver = true
    return watch.longest
  })
}
