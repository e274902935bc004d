import { mkdirSync, readdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { afterAll, expect, test } from 'vitest'
import type { AgentEvent, AgentStep } from '../src/shared/agent/events'
import { ModelService } from './modelService'
import { Program } from './program'
import { connectModel, register } from './user'

const ROUNDS = 250

let models: ModelService
let program: Program
afterAll(async () => {
  await program?.discard()
  await models?.stop()
})

test('all that a long task has thought, said and done can be read again, once and in its order', async () => {
  models = await ModelService.start()
  const environment = { OPENAI_BASE_URL: models.baseUrl, OPENAI_API_KEY: 'sk-environment' }
  program = await Program.start({ environment })
  const folder = join(program.home, 'shop')
  mkdirSync(folder)
  await register(program.page)
  await connectModel(program.page)
  models.play([{ text: '开始。', stall: true }])
  await program.page.evaluate(
    (detail) => {
      document.dispatchEvent(new CustomEvent('menu:file:new-chat', { detail }))
    },
    { path: folder, name: 'shop' },
  )
  await program.page.locator('.composer textarea').fill('做一件很长的事')
  await program.page.keyboard.press('Enter')
  await program.page.waitForSelector('.row-text')
  await program.kill()

  const events = join(program.home, 'data/trajectories')
  const [file = ''] = readdirSync(events)
  const taskId = file.replace('.jsonl', '')
  writeFileSync(
    join(events, file),
    [...longRun(taskId)].map((event) => `${JSON.stringify(event)}\n`).join(''),
  )
  program = await Program.start({ home: program.home, environment })
  await program.page.waitForSelector('.row-end')
  const sights = await readUpwards(program)
  const all = Array.from({ length: ROUNDS }, (_, round) => namesOf(round)).flat()
  const placeOf = new Map(all.map((name, at) => [name, at]))
  for (const sight of sights) {
    const places = sight.map((name) => placeOf.get(name)!)
    expect(places).toEqual([...new Set(places)].toSorted((a, b) => a - b))
  }
  expect(new Set(sights.flat())).toEqual(new Set(all))
})

test('a task folds under its header, and unfolds as it was', async () => {
  const { page } = program
  await page.locator('.row-tool button').click() // the top, where the reader is now
  const shown = () => page.$$eval('.row', (rows) => rows.map((row) => row.textContent).slice(0, 20))
  await page.waitForSelector('.row-tool .fold-content')
  const before = await shown()
  const header = page.locator('.run-header > button')
  await header.click()
  await page.waitForFunction(() => !document.querySelector('.row-tool'))
  expect(await page.$eval('.run-goal', (goal) => goal.textContent)).toBe('做一件很长的事')
  await header.click()
  await page.waitForSelector('.row-tool .fold-content')
  expect(await shown()).toEqual(before)
})

/** What stands in a round, as its rows name it. */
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

/** Scrolls from the end to the beginning as a reader does, and unfolds what is summed up. Answers what was in sight. */
const readUpwards = ({ page }: Program): Promise<string[][]> =>
  page.evaluate(async () => {
    const scroller = document.querySelector('.chat-scroller')!
    const sights: string[][] = []
    for (let atTop = 0; atTop < 30; atTop = scroller.scrollTop < 2 ? atTop + 1 : 0) {
      for (const fold of scroller.querySelectorAll<HTMLElement>('.row-steps [aria-expanded="false"]'))
        fold.click()
      await new Promise(requestAnimationFrame)
      const rows = [...scroller.querySelectorAll('.row:is(.row-text, .row-tool)')]
      sights.push(rows.map((row) => row.textContent.replace('file-read', '')))
      scroller.scrollBy({ top: -400 })
    }
    return sights
  })
