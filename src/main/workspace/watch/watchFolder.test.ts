import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watchFolder } from './watchFolder'

let root: string
let told: string[]
let ended: boolean
let stop = () => {}
const start = (everything?: true) =>
  watchFolder(root, {
    onChanges: (changes) => told.push(...changes.map(({ filename }) => filename)),
    onEnd: () => (ended = true),
    everything,
  })
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'watch-'))
  for (const folder of ['src/deep', 'node_modules/x', '.git/objects', '.rezazevar/backups/x'])
    mkdirSync(join(root, folder), { recursive: true })
  told = []
  ended = false
  stop = start()
  await wait(200)
})
afterEach(() => {
  stop()
  rmSync(root, { recursive: true, force: true })
})

const write = (name: string) => writeFileSync(join(root, name), String(Math.random()))
const untilTold = (name: string) => vi.waitFor(() => expect(told).toContain(name))

it('tells once of each change, also in folders made, moved or replaced later', async () => {
  for (let times = 0; times < 20; times++) write('src/deep/a.ts')
  await untilTold('src/deep/a.ts')
  expect(told).toEqual(['src/deep/a.ts'])

  mkdirSync(join(root, 'new/inner'), { recursive: true })
  await untilTold('new')
  await wait(100)
  write('new/inner/b.ts')
  await untilTold('new/inner/b.ts')

  renameSync(join(root, 'new'), join(root, 'moved'))
  await untilTold('moved')
  await wait(100)
  write('moved/inner/c.ts')
  await untilTold('moved/inner/c.ts')
  expect(told).not.toContain('new/inner/c.ts')
})

it('leaves out what tools write, but tells of a new git state', async () => {
  write('node_modules/x/index.js')
  write('.rezazevar/backups/x/index.json')
  write('.git/objects/1234')
  write('.git/index.lock')
  write('.git/index')
  await untilTold('.git/index')
  expect(told).toEqual(['.git/index'])
})

it('is silent after its end, and says when a folder can not be watched', async () => {
  write('a.ts')
  stop()
  await wait(300)
  expect(told).toEqual([])
  rmSync(root, { recursive: true })
  expect(start).toThrow('ENOENT')
})

it('tells of what tools write where that is wanted', async () => {
  stop()
  stop = start(true)
  await wait(200)
  write('node_modules/x/index.js')
  await untilTold('node_modules/x/index.js')
})

it('says when its folder has gone', async () => {
  rmSync(root, { recursive: true })
  await vi.waitFor(() => expect(ended).toBe(true))
})
