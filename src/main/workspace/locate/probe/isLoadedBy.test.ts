import { spawnSync } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, realpathSync, rmSync, statSync } from 'node:fs'
import { utimesSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { removeNotedWrites } from '../../../base/files/unfinishedWrites'
import { startTestProcess } from '../../../base/processes/testProcess'
import { readText } from '../../files/readText'
import { changeFile } from '../../history/changeFile'
import { SnapshotStore } from '../../snapshots/SnapshotStore'
import { isLoadedBy, removeLeftMarkers } from './isLoadedBy'
import { probeAlone } from './probeTurn'

let root: string
let folder: string
const at = (name: string) => join(folder, name)
const text = (name: string) => readFileSync(at(name), 'utf8')
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'marked-')))
  folder = join(root, 'project')
  mkdirSync(folder)
  process.env.QUORVEL_USER_DATA = join(root, 'data')
  writeFileSync(at('a.js'), 'exports.one = 1\n')
  utimesSync(at('a.js'), 1000, 1234.567891)
})
afterEach(() => {
  delete process.env.QUORVEL_USER_DATA
  vi.unstubAllEnvs()
  rmSync(root, { recursive: true })
})

const hasPython = spawnSync('python3', ['--version']).status === 0
const runs = (program: string, file: string) => async () => {
  expect(spawnSync(program, [file], { cwd: folder, encoding: 'utf8' })).toMatchObject({
    status: 0,
    stderr: '',
  })
  return true
}

it.each([
  ['node', 'x.js', `#!/usr/bin/env node\n'use strict'\n(() => { if (this === globalThis) throw 1 })()`],
  ['node', 'x.mjs', `\uFEFFimport fs from 'node:fs'\r\nif (!fs || typeof require === 'function') throw 1`],
  [
    'python3',
    'x.py',
    '#!/usr/bin/env python3\n# coding: gbk\n"""Says "hi".\n\nfrom __future__ import nothing\n"""\n\nfrom __future__ import (\n  annotations,\n  division)  # old\nfrom __future__ import generators\nassert __doc__ and 1 / 2 == 0.5\n',
  ],
  ['python3', 'y.py', 'x = """\n"""\r\nassert x'],
])('tells of %s whether it loads %s, which is then as before', async (program, name, source) => {
  if (program === 'python3' && !hasPython) return
  vi.stubEnv('TMPDIR', join(root, '临时 "x"'))
  writeFileSync(at(name), source, { mode: 0o744 })
  const before = statSync(at(name))
  expect(await isLoadedBy(at(name), runs(program, name))).toBe(true)
  expect(await isLoadedBy(at(name), runs('node', 'a.js'))).toBe(false)
  expect(text(name)).toBe(source)
  const { ino, mode, mtimeMs } = statSync(at(name))
  expect({ ino, mode, mtimeMs }).toEqual({ ino: before.ino, mode: before.mode, mtimeMs: before.mtimeMs })
  expect(readdirSync(folder).filter((name) => name.endsWith('.tmp'))).toEqual([])
  expect(readdirSync(join(root, 'data/marked-sources'))).toEqual([])
})

it.each<[string, (marked: string) => void, string | undefined]>([
  [
    'edits it',
    (marked) => writeFileSync(at('a.js'), `${marked}exports.two = 2\n`),
    'exports.one = 1\nexports.two = 2\n',
  ],
  ['saves what they had open', () => writeFileSync(at('a.js'), 'exports.new = 1\n'), 'exports.new = 1\n'],
  [
    'writes its lines in another way',
    (marked) => writeFileSync(at('a.js'), marked.replaceAll('\n', '\r\n')),
    'exports.one = 1\r\n',
  ],
  ['deletes it', () => rmSync(at('a.js')), undefined],
])('keeps what the user does meanwhile who %s', async (_deed, change, after) => {
  const run = async () => {
    change(text('a.js'))
    throw new Error('the command failed')
  }
  await expect(isLoadedBy(at('a.js'), run)).rejects.toThrow('the command failed')
  expect(readdirSync(folder)).toEqual(after === undefined ? [] : ['a.js'])
  if (after !== undefined) expect(text('a.js')).toBe(after)
})

it('makes way at once for whoever reads, changes or keeps the files', async () => {
  const snapshots = new SnapshotStore(join(root, 'data/snapshots'))
  const probe = () => {
    let begun = () => {}
    const isMarked = new Promise<void>((resolve) => (begun = resolve))
    const answer = probeAlone((signal) =>
      isLoadedBy(at('a.js'), async () => {
        begun()
        if (!signal.aborted) await once(signal, 'abort')
        return false
      }),
    )
    return { isMarked, answer }
  }
  const works: (() => Promise<unknown>)[] = [
    async () => expect((await readText(at('a.js'))).content).toBe('exports.one = 1\n'),
    async () => {
      const before = await snapshots.take([folder])
      expect(await snapshots.changesSince(before)).toEqual([])
    },
    () =>
      changeFile(at('a.js'), { withoutHistory: true }, async (before) => {
        expect(await probeAlone(async () => 'another')).toBeUndefined()
        return { text: `${before}// changed\n` }
      }),
  ]
  const first = await snapshots.take([folder])
  for (const work of works) {
    const { isMarked, answer } = probe()
    await isMarked
    expect(text('a.js')).toContain('writeFileSync')
    await work()
    expect(await answer).toBeUndefined()
  }
  expect(text('a.js')).toBe('exports.one = 1\n// changed\n')
  expect(await snapshots.changesSince(first)).toHaveLength(1)
  snapshots.close()
})

it.each([false, true])(
  'the next start puts right what a killed program has left (edited since: %s)',
  async (isEdited) => {
    const { mtimeMs } = statSync(at('a.js'))
    const killed = startTestProcess(`
    const { isLoadedBy } = await load('workspace/locate/probe/isLoadedBy')
    await isLoadedBy(${JSON.stringify(at('a.js'))}, async () => process.kill(process.pid, 'SIGKILL'))`)
    await once(killed, 'exit')
    expect(text('a.js')).toContain('writeFileSync')
    if (isEdited) writeFileSync(at('a.js'), `// mine\n${text('a.js')}`)
    const removal = Promise.all([removeNotedWrites(), probeAlone(removeLeftMarkers)])
    expect((await readText(at('a.js'))).content).not.toContain('writeFileSync')
    await removal
    expect(text('a.js')).toBe(`${isEdited ? '// mine\n' : ''}exports.one = 1\n`)
    if (!isEdited) expect(statSync(at('a.js')).mtimeMs).toBeCloseTo(mtimeMs, 0)
    expect(readdirSync(folder)).toEqual(['a.js'])
    expect(readdirSync(join(root, 'data/marked-sources'))).toEqual([])
  },
)
