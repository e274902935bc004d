import { mkdirSync, mkdtempSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { watchFolder } from './watchFolder'

let root: string
let reported: string[]
let ended: boolean
let stop = () => {}
const start = (withGenerated?: true) =>
  watchFolder(root, {
    onChanges: (changes) => reported.push(...changes.map(({ filename }) => filename)),
    onEnd: () => (ended = true),
    withGenerated,
  })
beforeEach(async () => {
  root = mkdtempSync(join(tmpdir(), 'watch-'))
  for (const folder of ['src/deep', 'node_modules/x', '.git/objects', '.rezazevar/backups/x'])
    mkdirSync(join(root, folder), { recursive: true })
  reported = []
  ended = false
  stop = start()
  await wait(200)
})
afterEach(() => {
  stop()
  rmSync(root, { recursive: true, force: true })
})

const write = (name: string) => writeFileSync(join(root, name), String(Math.random()))
const untilReported = (name: string) => vi.waitFor(() => expect(reported).toContain(name))

it('reports each change once, also in folders that are created or moved later', async () => {
  for (let times = 0; times < 20; times++) write('src/deep/a.ts')
  await untilReported('src/deep/a.ts')
  expect(reported).toEqual(['src/deep/a.ts'])

  mkdirSync(join(root, 'new/inner'), { recursive: true })
  await untilReported('new')
  await wait(100)
  write('new/inner/b.ts')
  await untilReported('new/inner/b.ts')

  renameSync(join(root, 'new'), join(root, 'moved'))
  await untilReported('moved')
  await wait(100)
  write('moved/inner/c.ts')
  await untilReported('moved/inner/c.ts')
  expect(reported).not.toContain('new/inner/c.ts')
})

it('ignores generated files, but reports a new git state', async () => {
  write('node_modules/x/index.js')
  write('.rezazevar/backups/x/index.json')
  write('.git/objects/1234')
  write('.git/index.lock')
  write('.git/index')
  await untilReported('.git/index')
  expect(reported).toEqual(['.git/index'])
})

it('reports nothing after it was stopped, and throws if a folder cannot be watched', async () => {
  write('a.ts')
  stop()
  await wait(300)
  expect(reported).toEqual([])
  rmSync(root, { recursive: true })
  expect(start).toThrow('ENOENT')
})

it('reports generated files on request', async () => {
  stop()
  stop = start(true)
  await wait(200)
  write('node_modules/x/index.js')
  await untilReported('node_modules/x/index.js')
})

it('reports that its folder was deleted', async () => {
  rmSync(root, { recursive: true })
  await vi.waitFor(() => expect(ended).toBe(true))
})
