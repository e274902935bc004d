import { mkdtempSync, readFileSync, readdirSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import { finishWrites, readJson, writeJson } from './jsonFile'
import { startTestProcess } from '../processes/testProcess'
import { startupLogFile } from '../program/startupLog'

let folder: string
let file: string
const isList = (value: unknown): value is number[] => Array.isArray(value)

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'json-file-'))
  file = join(folder, 'list.json')
  process.env.QUORVEL_USER_DATA = join(folder, 'user-data')
})
afterEach(() => {
  delete process.env.QUORVEL_USER_DATA
  rmSync(folder, { recursive: true, force: true })
})

it.each(['{"half": ', '{"an": "object"}', ''])(
  'keeps a damaged file (%j) under another name',
  async (text) => {
    writeFileSync(file, text)
    expect(await readJson(file, isList)).toBeUndefined()
    expect(readFileSync(file, 'utf8')).toBe(text)

    await writeJson(file, [1])
    const kept = readdirSync(folder).find((name) => name.startsWith('list.json.corrupt-'))
    expect(readFileSync(join(folder, kept ?? ''), 'utf8')).toBe(text)
    expect(await readJson(file, isList)).toEqual([1])
    expect(readFileSync(startupLogFile(), 'utf8')).toContain(kept)

    await writeJson(file, [2])
    expect(readdirSync(folder).filter((name) => name.includes('corrupt'))).toHaveLength(1)
  },
)

it('keeps the order of writes of any size, and reads the value written last', async () => {
  const large = Array.from({ length: 200_000 }, (_, index) => index)
  void writeJson(file, large)
  const changing = [1]
  void writeJson(file, changing)
  changing.push(2)
  expect(await readJson(file, isList)).toEqual([1])
  void writeJson(file, large)
  void writeJson(file, [3])
  await finishWrites()
  expect(JSON.parse(readFileSync(file, 'utf8'))).toEqual([3])
  expect(readdirSync(folder)).toEqual(['list.json', 'user-data'])
  expect(readdirSync(join(folder, 'user-data/unfinished-writes'))).toEqual([])
})

it('contains a complete value if the program is killed during a write', async () => {
  const script = `
    const { writeJson } = await load('base/files/jsonFile')
    for (let round = 0; ; round++) {
      await writeJson(${JSON.stringify(file)}, Array(300_000).fill(round))
      if (round === 0) console.log('written')
    }`
  for (const delay of [5, 23, 41]) {
    const child = startTestProcess(script)
    await new Promise((resolve) => child.stdout?.once('data', resolve))
    await new Promise((resolve) => setTimeout(resolve, delay))
    child.kill('SIGKILL')
    await new Promise((resolve) => child.once('close', resolve))
    const rounds = (await readJson(file, isList)) ?? []
    expect(rounds).toHaveLength(300_000)
    expect(new Set(rounds).size).toBe(1)
  }
})
