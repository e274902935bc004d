import { readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { expect, test } from 'vitest'
import type { AgentEvent, AgentStep } from '../src/shared/agent/events'
import { folder, models, newChat, page, program, restart, say, startChat } from './startChat'

const ROUNDS = 250 // of eight steps

startChat()

test('all steps of a long task can be read, each once and in order', async () => {
  models.play([{ text: '开始。', stall: true }])
  await newChat({ path: folder, name: 'shop' })
  await say('做一件很长的事')
  await page.waitForSelector('.row-text')
  await program.kill()

  const events = join(program.home, 'data/trajectories')
  const [file = ''] = readdirSync(events)
  const taskId = file.replace('.jsonl', '')
  writeFileSync(
    join(events, file),
    [...longRun(taskId)].map((event) => `${JSON.stringify(event)}\n`).join(''),
  )
  await restart()
  await page.waitForSelector('.row-end')
  const sights = await readAll()
  const all = Array.from({ length: ROUNDS }, (_, round) => namesOf(round)).flat()
  const placeOf = new Map(all.map((name, at) => [name, at]))
  for (const sight of sights) {
    const places = sight.map((name) => placeOf.get(name)!)
    expect(places).toEqual([...new Set(places)].toSorted((a, b) => a - b))
  }
  expect(new Set(sights.flat())).toEqual(new Set(all))
}, 180_000)

test('a task collapses under its header, and expands to its previous state', async () => {
  await page.$eval('.chat-scroller', (scroller) => (scroller.scrollTop = 1500))
  await page.locator('.row-tool button').click()
  await page.waitForSelector('.row-tool .fold-content')
  const inSight = () =>
    page.evaluate(async () => {
      for (let at = 0; at < 8; at++) await new Promise(requestAnimationFrame)
      return document.elementFromPoint(700, 400)!.closest('.row')!.textContent
    })
  const before = await inSight()
  const pressHeader = () => page.$eval('.run-header > button', (header) => header.click())
  await pressHeader()
  await page.waitForFunction(() => !document.querySelector('.row-tool'))
  expect(await page.$eval('.run-goal', (goal) => goal.textContent)).toBe('做一件很长的事')
  await pressHeader()
  await page.waitForSelector('.row-tool .fold-content')
  expect(await inSight()).toBe(before)
})

/** Returns the texts of a round's rows. */
const namesOf = (round: number) => [`第 ${round} 轮`, ...['a', 'b', 'c'].map((name) => `${name}${round}.ts`)]

function* longRun(taskId: string): Generator<AgentEvent> {
  const step = (id: string, type: AgentStep['type'], content: string, metadata: AgentStep['metadata']) => ({
    ...{ id, type, content, metadata, timestamp: Date.now() },
  })
  for (let round = 0; round < ROUNDS; round++) {
    const [said = '', ...files] = namesOf(round)
    for (const [kind, text] of [
      ['thinking', '先想一想'],
      ['thought', said],
    ])
      yield {
        type: 'stream',
        taskId,
        data: step(`${kind}-${round}`, 'stream', text!, {
          streamGroupId: `graph-${kind}-${round}`,
          isStreaming: false,
        }),
      }
    for (const path of files) {
      const metadata = { toolName: 'file-read', args: { path } }
      yield { type: 'step', taskId, data: step(path, 'tool_call', '', metadata) }
      yield {
        type: 'step',
        taskId,
        data: step(path, 'tool_result', '', { ...metadata, result: '好', status: 'success' }),
      }
    }
  }
}

/** Scrolls from the beginning to the end and expands all summaries. Returns the visible rows. */
const readAll = (): Promise<string[][]> =>
  page.evaluate(async () => {
    const scroller = document.querySelector('.chat-scroller')!
    const frame = () => new Promise(requestAnimationFrame)
    while (!scroller.querySelector('.row-said')) {
      // Tells the page that the user is scrolling, so that it doesn't return to the end.
      scroller.dispatchEvent(new WheelEvent('wheel'))
      scroller.scrollTop = 0
      await frame()
    }
    const sights: string[][] = []
    while (
      !scroller.querySelector('.row-end') ||
      scroller.querySelector('.row-steps [aria-expanded="false"]')
    ) {
      for (const fold of scroller.querySelectorAll<HTMLElement>('.row-steps [aria-expanded="false"]'))
        fold.click()
      await frame()
      const rows = [...scroller.querySelectorAll('.row:is(.row-text, .row-tool)')]
      sights.push(rows.map((row) => row.textContent.replace('file-read', '')))
      scroller.scrollBy({ top: 400 })
    }
    return sights
  })
