/*
 * Drives the registered file operations as windows of the editor would, on real files in a
 * temporary folder made anew for each test. A call goes from a test window through the bridge into
 * the operation, and the tests check both the answer and what is on the disk afterwards. Calls
 * come from the first window unless a test says otherwise; the second one matters only for
 * watching. The bridge needs its operations registered before a window calls them.
 */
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
import { setTimeout as wait } from 'node:timers/promises'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import type { FsBridgeApi } from '../../../shared/hostApi/fsBridge'
import { Bridge } from '../../bridge/bridge'
import { TestWindow } from '../../bridge/testWindow'
import { registerFsBridge } from './registerFsBridge'

let root: string
let windows: TestWindow[]
beforeEach(() => {
  // The temporary folder may itself lie behind a link, as on macOS. The real path keeps such a
  // link out of the paths that the tests build and compare.
  root = realpathSync(mkdtempSync(join(tmpdir(), 'fs-bridge-')))
  mkdirSync(at('项目 a/内'), { recursive: true })
  writeFileSync(at('项目 a/内/x.txt'), 'x')
  const bridge = new Bridge()
  registerFsBridge(bridge)
  windows = [1, 2].map((id) => new TestWindow(bridge, id))
})
afterEach(() => {
  // Windows close before their folder is removed. The watching test has closed its second window
  // by then, so closing twice has to work.
  for (const window of windows) window.userCloses()
  rmSync(root, { recursive: true, force: true })
})

const at = (name: string) => join(root, name)
const ask = (name: keyof FsBridgeApi, ...args: unknown[]) =>
  windows[0]!.call<unknown>(`fsBridge.${name}`, ...args)
const success = { success: true }
const failed = (text: string) => ({ success: false, error: expect.stringContaining(text) })

it('returns the state of a path without following links', async () => {
  symlinkSync(at('项目 a'), at('link'))
  // The size of a link is the length of its target path in bytes. Each Chinese character takes 3
  // bytes in UTF-8, so `项目 a` alone counts 8, not 4.
  expect(await ask('stat', at('link'))).toMatchObject({ type: 64, size: Buffer.byteLength(at('项目 a')) })
  expect(await ask('stat', at('项目 a/内/x.txt'))).toMatchObject({ type: 1, size: 1 })
  expect(await ask('readDir', root)).toEqual({
    entries: expect.arrayContaining([
      ['项目 a', 2],
      ['link', 64],
    ]),
  })
  expect(await ask('exists', at('link'))).toEqual({ exists: true })
  // Asking for something below a file fails with another error code than a missing name does, yet
  // has to count as missing too.
  expect(await ask('exists', at('项目 a/内/x.txt/y'))).toEqual({ exists: false })
  for (const name of ['stat', 'readFile', 'readDir'] as const)
    expect(await ask(name, at('missing'))).toEqual({ error: expect.stringContaining('不存在') })
  expect(await ask('readFile', root)).toEqual({ error: expect.stringContaining('这是目录') })
})

it('writes exactly the given bytes, in the order of the calls', async () => {
  // The byte 255 occurs in no valid UTF-8 text, so a detour through a string would change it. The
  // third byte numbers the calls from 0 to 19, and the file must end up with 19.
  const texts = Array.from({ length: 20 }, (_, at) => Uint8Array.of(0, 255, at))
  expect(await Promise.all(texts.map((bytes) => ask('writeFile', at('a.bin'), bytes)))).toContainEqual(
    success,
  )
  expect(await ask('readFile', at('a.bin'))).toEqual({ data: Buffer.from(texts.at(-1)!) })
  expect(await ask('writeFile', at('gone/a.bin'), texts[0])).toEqual(failed('不存在'))
  expect(existsSync(at('gone'))).toBe(false)
})

it('deletes a folder with content only on request, and never the target of a link', async () => {
  symlinkSync(at('项目 a'), at('link'))
  // Even a recursive deletion only unlinks the link; the file checked below is still in the
  // target.
  expect(await ask('delete', at('link'), true)).toEqual(success)
  expect(await ask('delete', at('项目 a'), false)).toEqual(failed('不是空的'))
  expect(existsSync(at('项目 a/内/x.txt'))).toBe(true)
  expect(await ask('delete', at('项目 a'), true)).toEqual(success)
  expect(await ask('delete', at('项目 a'), true)).toEqual(failed('不存在'))
  // Refused by the path rules before the disk is touched.
  expect(await ask('delete', '/', true)).toEqual(failed('不能删除'))
})

it('renames, but never overwrites another entry', async () => {
  writeFileSync(at('a.txt'), 'a')
  expect(await ask('rename', at('a.txt'), at('项目 a/内/x.txt'))).toEqual(failed('已存在同名文件：x.txt'))
  expect(readFileSync(at('项目 a/内/x.txt'), 'utf8')).toBe('x')
  // On a case-insensitive disk, `A.txt` already exists, as the same entry with the same inode. On
  // others the name is free. Both must succeed.
  expect(await ask('rename', at('a.txt'), at('A.txt'))).toEqual(success)
  expect(await ask('rename', at('项目 a'), at('b'))).toEqual(success)
  expect(readFileSync(at('b/内/x.txt'), 'utf8')).toBe('x')
})

it('copies a folder repeatedly, with its links', async () => {
  symlinkSync('内/x.txt', at('项目 a/link'))
  mkdirSync(at('copy/内'), { recursive: true })
  writeFileSync(at('copy/内/x.txt'), 'old')
  writeFileSync(at('copy/kept'), '')
  // The second round meets the files and the link that the first one left, and has to replace
  // them.
  for (let times = 0; times < 2; times++) expect(await ask('copy', at('项目 a'), at('copy'))).toEqual(success)
  expect(readFileSync(at('copy/内/x.txt'), 'utf8')).toBe('x')
  // The link keeps its relative text. Resolved to an absolute path, it would lead back into the
  // source folder.
  expect(readlinkSync(at('copy/link'))).toBe('内/x.txt')
  expect(existsSync(at('copy/kept'))).toBe(true)
  expect(lstatSync(at('copy/link')).isSymbolicLink()).toBe(true)
  expect(await ask('copy', at('项目 a'), at('项目 a/内'))).toMatchObject({ success: false })
})

it('reports changes to each window that watches the folder', async () => {
  const folder = at('项目 a')
  // The first window asks twice for the same folder, but must still get each change once, which
  // `expectEvent` checks.
  for (const window of [...windows, windows[0]!])
    expect(await window.call('fsBridge.watchDir', folder)).toEqual(success)
  expect(await ask('watchDir', at('missing'))).toEqual(failed('不存在'))
  await wait(200)
  const expectEvent = async (path: string, type: string, event: string) => {
    const news = { name: 'fsBridge.onFileChanged', value: { path: at(path), type, event } }
    await vi.waitFor(() => expect(windows[0]!.events).toContainEqual(news))
    // After the expected event has come, this pause leaves time for a surplus one. `splice` then
    // empties the list, so the next check starts from nothing.
    await wait(150)
    expect(windows[0]!.events.splice(0)).toEqual([news])
  }
  writeFileSync(at('项目 a/内/neu.txt'), 'neu')
  await expectEvent('项目 a/内/neu.txt', 'add', 'rename')
  writeFileSync(at('项目 a/内/neu.txt'), 'anders')
  await expectEvent('项目 a/内/neu.txt', 'change', 'change')
  // The events of the second window are not taken out in between, so it holds both: the addition
  // and the change.
  expect(windows[1]!.events).toHaveLength(2)
  windows[1]!.userCloses()
  rmSync(at('项目 a/内/neu.txt'))
  await expectEvent('项目 a/内/neu.txt', 'delete', 'rename')
  expect(windows[1]!.events).toHaveLength(2)

  // Removing the folder must end its watch, or a later `watchDir` for the same path could not
  // report anything from the new folder.
  rmSync(folder, { recursive: true })
  await wait(300)
  mkdirSync(folder)
  windows[0]!.events.length = 0
  await ask('watchDir', folder)
  writeFileSync(at('项目 a/b'), '')
  await expectEvent('项目 a/b', 'add', 'rename')
  await ask('unwatchDir', folder)
  writeFileSync(at('项目 a/c'), '')
  // An event that must not come can't be waited for, so a fixed pause has to do.
  await wait(200)
  expect(windows[0]!.events).toEqual([])
})
