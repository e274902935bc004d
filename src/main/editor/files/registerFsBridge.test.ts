import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readlinkSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { FsBridgeApi } from '../../../shared/hostApi/fsBridge'
import { Bridge } from '../../bridge/bridge'
import { TestWindow } from '../../bridge/testWindow'
import { registerFsBridge } from './registerFsBridge'

let root: string
let window: TestWindow
beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'fs-bridge-')))
  mkdirSync(at('项目 a/内'), { recursive: true })
  writeFileSync(at('项目 a/内/x.txt'), 'x')
  const bridge = new Bridge()
  registerFsBridge(bridge)
  window = new TestWindow(bridge)
})
afterEach(() => rmSync(root, { recursive: true, force: true }))

const at = (name: string) => join(root, name)
const ask = (name: keyof FsBridgeApi, ...args: unknown[]) => window.call(`fsBridge.${name}`, ...args)
const success = { success: true }
const failed = (text: string) => ({ success: false, error: expect.stringContaining(text) })

it('tells what lies at a path itself, links not followed', async () => {
  symlinkSync(at('项目 a'), at('link'))
  expect(await ask('stat', at('link'))).toMatchObject({ type: 64, size: Buffer.byteLength(at('项目 a')) })
  expect(await ask('stat', at('项目 a/内/x.txt'))).toMatchObject({ type: 1, size: 1 })
  expect(await ask('exists', at('link'))).toEqual({ exists: true })
  expect(await ask('exists', at('项目 a/内/x.txt/y'))).toEqual({ exists: false })
  for (const name of ['stat', 'readFile'] as const)
    expect(await ask(name, at('missing'))).toEqual({ error: expect.stringContaining('不存在') })
  expect(await ask('readFile', root)).toEqual({ error: expect.stringContaining('这是目录') })
})

it('renames, but onto nothing that is there', async () => {
  writeFileSync(at('a.txt'), 'a')
  expect(await ask('rename', at('a.txt'), at('项目 a/内/x.txt'))).toEqual(failed('已存在同名文件：x.txt'))
  expect(readFileSync(at('项目 a/内/x.txt'), 'utf8')).toBe('x')
  expect(await ask('rename', at('a.txt'), at('A.txt'))).toEqual(success)
  expect(await ask('rename', at('项目 a'), at('b'))).toEqual(success)
  expect(readFileSync(at('b/内/x.txt'), 'utf8')).toBe('x')
})

it('copies a folder as often as it is asked to, with its links', async () => {
  symlinkSync('内/x.txt', at('项目 a/link'))
  mkdirSync(at('copy/内'), { recursive: true })
  writeFileSync(at('copy/内/x.txt'), 'old')
  writeFileSync(at('copy/kept'), '')
  for (let times = 0; times < 2; times++) expect(await ask('copy', at('项目 a'), at('copy'))).toEqual(success)
  expect(readFileSync(at('copy/内/x.txt'), 'utf8')).toBe('x')
  expect(readlinkSync(at('copy/link'))).toBe('内/x.txt')
  expect(existsSync(at('copy/kept'))).toBe(true)
  expect(lstatSync(at('copy/link')).isSymbolicLink()).toBe(true)
  expect(await ask('copy', at('项目 a'), at('项目 a/内'))).toMatchObject({ success: false })
})
