import { spawn } from 'node:child_process'
import { once } from 'node:events'
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readFileSync,
  readdirSync,
  realpathSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs'
import { homedir, tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { Bridge } from '../bridge/bridge'
import type { ShellWindow } from '../bridge/ShellWindow'
import type { DesktopShell } from '../desktop/DesktopShell'
import { encodeText } from './files/textFormat'
import { getDefaultWorkspacePath } from './folders/defaultWorkspace'
import { mayDelete } from './folders/pathRules'
import { registerFileOperations } from './registerFileOperations'
import { createFolderGrant } from './folders/folderGrant'
import { RecentWorkspaces } from './folders/RecentWorkspaces'
import { registerWorkspaceOperations } from './registerWorkspaceOperations'

class FakeWindow {
  isClosed = false
  readonly sent: unknown[][] = []
  private readonly closers: (() => void)[] = []
  send(...message: unknown[]): boolean {
    this.sent.push(message)
    return true
  }
  onClosed(listener: () => void) {
    this.closers.push(listener)
    return () => {}
  }
  close(): void {
    this.isClosed = true
    for (const closed of this.closers) closed()
  }
}

let root: string
let windows: FakeWindow[]
let chosen: string | null
let user = 'ann'
let ask: (name: string, ...args: unknown[]) => Promise<unknown>

beforeEach(() => {
  root = realpathSync(mkdtempSync(join(tmpdir(), 'workspace-')))
  mkdirSync(join(root, 'project/inner'), { recursive: true })
  process.env.QUORVEL_USER_DATA = join(root, 'user-data')
  windows = [new FakeWindow(), new FakeWindow()]
  chosen = null
  const choose = () => Promise.resolve(chosen)
  const shell = { windows: () => windows, chooseFolder: choose, chooseFile: choose, chooseSavePath: choose }
  const bridge = new Bridge()
  const services = {
    bridge,
    shell: shell as unknown as DesktopShell,
    signedInUser: async () => user,
    redrawMenus: () => {},
  }
  registerWorkspaceOperations(bridge, {
    ...services,
    workspaces: new RecentWorkspaces(services),
    withFolderGrantRetry: createFolderGrant(services.shell),
    openEditorWindow: () => Promise.resolve({ success: true }),
  })
  registerFileOperations(bridge, services)
  ask = (name, ...args) => bridge.dispatch(windows[0] as unknown as ShellWindow, name, args)
})
afterEach(() => {
  for (const window of windows) window.close()
  delete process.env.QUORVEL_USER_DATA
  rmSync(root, { recursive: true, force: true })
})

const at = (name: string) => join(root, name)
const write = (name: string, text: string) => writeFileSync(at(name), text)
const read = (name: string) => readFileSync(at(name), 'utf8')
const filesIn = (folder: string) =>
  Object.fromEntries(
    readdirSync(at(folder), { recursive: true, encoding: 'utf8' })
      .filter((name) => statSync(at(`${folder}/${name}`)).isFile())
      .map((name) => [name, read(`${folder}/${name}`)]),
  )

it('remembers an opened folder and notifies every window', async () => {
  chosen = at('project')
  expect(await ask('workspace.openFolder')).toEqual({ path: chosen, name: 'project' })
  expect(getDefaultWorkspacePath()).toBe(chosen)
  expect(windows.map(({ sent }) => sent)).toEqual([
    [['workspace.onRecentUpdated']],
    [['workspace.onRecentUpdated']],
  ])

  for (let index = 0; index < 20; index++) await ask('workspace.addRecent', `/folder-${index}`, `${index}`)
  await ask('workspace.addRecent', '/folder-10', 'again')
  const recent = (await ask('workspace.getRecent')) as { path: string; name: string }[]
  expect(recent).toHaveLength(15)
  expect(recent.slice(0, 2)).toMatchObject([{ path: '/folder-10', name: 'again' }, { path: '/folder-19' }])
  const sentBefore = windows.map(({ sent }) => sent.length)
  await ask('workspace.removeRecent', '/folder-10')
  expect(await ask('workspace.getRecent')).toHaveLength(14)
  expect(windows.map(({ sent }) => sent.length)).toEqual(sentBefore.map((count) => count + 1))
})

it('remembers a new folder as a workspace unless it is hidden or inside another workspace', async () => {
  await ask('workspace.addRecent', at('project'), 'project')
  for (const [parent, name] of [
    ['project', 'part'],
    ['', '.hidden'],
    ['', 'project'],
  ])
    expect(await ask('workspace.createDir', at(parent ?? ''), name)).toMatchObject({ success: true })
  expect(await ask('workspace.getRecent')).toHaveLength(1)
  expect(await ask('workspace.createDir', at('gone'), 'part')).toMatchObject({ success: false })
  await ask('workspace.createDir', root, 'second')
  const own = [{ name: 'second' }, { name: 'project' }]
  expect(await ask('workspace.getRecent')).toMatchObject(own)
  user = 'bob'
  expect(await ask('workspace.getRecent')).toEqual([])
  await ask('workspace.addRecent', join(root, 'project'), 'his')
  user = 'ann'
  expect(await ask('workspace.getRecent')).toMatchObject(own)
})

it('lists a folder sorted for users, with hidden files only on request', async () => {
  for (const name of ['b10.txt', 'b9.txt', 'A.txt', '.env', '.DS_Store']) write(`project/${name}`, '')
  for (const name of ['build', '.git']) mkdirSync(at(`project/${name}`))
  symlinkSync(at('project'), at('project/loop'))
  symlinkSync(at('missing'), at('project/nowhere'))
  const files = ['A.txt', 'b9.txt', 'b10.txt', 'nowhere']
  expect(await ask('workspace.listFolder', at('project'))).toEqual({ folders: ['inner', 'loop'], files })
  expect(await ask('workspace.listFolder', at('project'), true)).toEqual({
    folders: ['build', 'inner', 'loop'],
    files: ['.env', ...files],
  })
  const missing = { error: expect.stringContaining('不存在') }
  expect(await ask('workspace.listFolder', at('missing'))).toMatchObject(missing)
})

it('never overwrites a file or leaves the folder when it creates or moves', async () => {
  write('project/a.txt', 'kept')
  write('a.txt', 'other')
  expect(await ask('workspace.createFile', at('project'), 'a.txt')).toEqual({
    success: false,
    error: '已存在同名文件：a.txt',
  })
  for (const name of ['../b.txt', '/etc/b.txt', '', '.', 'missing/b.txt'])
    expect(await ask('workspace.createFile', at('project'), name)).toMatchObject({ success: false })
  expect(await ask('workspace.createFile', at('project'), 'inner/b.txt')).toEqual({
    success: true,
    path: at('project/inner/b.txt'),
  })

  expect(await ask('workspace.moveFile', at('a.txt'), at('project'))).toMatchObject({ success: false })
  expect([read('a.txt'), read('project/a.txt')]).toEqual(['other', 'kept'])
  expect(await ask('workspace.moveFile', at('a.txt'), root)).toMatchObject({ success: true, moved: false })
  expect(await ask('workspace.moveFile', at('a.txt'), at('project/inner'))).toMatchObject({ moved: true })
  expect([existsSync(at('a.txt')), read('project/inner/a.txt')]).toEqual([false, 'other'])
})

it('overwrites a file of the same name, and can copy a file onto itself', async () => {
  write('a.txt', 'new')
  write('project/a.txt', 'old')
  expect(await ask('workspace.copyFile', at('a.txt'), at('project'))).toEqual({
    success: true,
    path: at('project/a.txt'),
  })
  expect(await ask('workspace.copyFile', at('a.txt'), root)).toMatchObject({ success: true })
  expect([read('a.txt'), read('project/a.txt')]).toEqual(['new', 'new'])
  write('a.txt', 'newer')
  const numbered = { success: true, path: at('project/a (2).txt') }
  for (const _again of [1, 2])
    expect(await ask('workspace.copyFile', at('a.txt'), at('project'), true)).toEqual(numbered)
  expect([read('project/a.txt'), read('project/a (2).txt')]).toEqual(['new', 'newer'])
  expect(await ask('workspace.copyFile', at('project'), root)).toMatchObject({ success: false })
})

it('copies files with their relative paths, whatever the target folder contains', async () => {
  const site = { 'tea/index.html': 'tea', 'tea/css/a.css': 'green', 'coffee/index.html': 'coffee' }
  for (const folder of ['tea/css', 'coffee']) mkdirSync(at(`shop/${folder}`), { recursive: true })
  for (const [place, text] of Object.entries(site)) write(`shop/${place}`, text)
  const sources = Object.keys(site).map((place) => at(`shop/${place}`))
  const copy = async () => {
    expect(await ask('workspace.copyTogether', sources, at('project'))).toMatchObject({ failed: [] })
    return filesIn('project')
  }
  expect(await copy()).toEqual(site)
  expect(await copy()).toEqual(site)
  write('shop/tea/css/a.css', 'blue')
  const second = {
    'shop/tea/index.html': 'tea',
    'shop/tea/css/a.css': 'blue',
    'shop/coffee/index.html': 'coffee',
  }
  expect(await copy()).toEqual({ ...site, ...second })

  rmSync(at('project'), { recursive: true })
  mkdirSync(at('project'))
  mkdirSync(at('elsewhere'))
  symlinkSync(at('elsewhere'), at('project/tea')) // nothing may be written outside the folder
  write('project/shop', 'a file')
  await copy()
  expect([readdirSync(at('elsewhere')), read('project/shop (2)/tea/css/a.css')]).toEqual([[], 'blue'])

  symlinkSync(at('shop'), at('same'))
  await ask('workspace.copyTogether', sources.slice(0, 1), at('same'))
  expect(readdirSync(at('shop')).toSorted()).toEqual(['coffee', 'tea'])
  expect(await ask('workspace.copyTogether', sources, at('gone'))).toMatchObject({ success: false })
  expect(existsSync(at('gone'))).toBe(false)
})

it('gives a moved file a free name, and never deletes its only copy', async () => {
  const move = (source: string) => ask('workspace.moveFile', at(source), at('project'), true)
  write('project/a.txt', 'old')
  write('a.txt', 'new')
  expect(await move('a.txt')).toEqual({ success: true, path: at('project/a (2).txt'), moved: true })
  expect([existsSync(at('a.txt')), read('project/a.txt'), read('project/a (2).txt')]).toEqual([
    false,
    'old',
    'new',
  ])
  write('b.txt', 'only')
  symlinkSync(at('b.txt'), at('project/b.txt'))
  expect(await move('b.txt')).toMatchObject({ moved: false })
  write('c.txt', 'only')
  write('project/c.txt', 'other')
  symlinkSync(at('c.txt'), at('project/c (2).txt'))
  expect(await move('c.txt')).toMatchObject({ moved: false })
  expect([read('b.txt'), read('c.txt')]).toEqual(['only', 'only'])
})

it('deletes files and folders, but none that contain the home folder or the program data', async () => {
  // Checks only the rule, because a call of `delete` would remove these folders if the rule were broken.
  for (const path of ['/', homedir(), dirname(homedir()), at('user-data'), root])
    expect(mayDelete(path)).toBe(false)
  for (const path of ['', 'project', '.'])
    expect(await ask('workspace.delete', path, false)).toMatchObject({ success: false })
  expect(await ask('workspace.delete', at('project'), false)).toMatchObject({ success: false })
  symlinkSync(at('project'), at('link'))
  expect(await ask('workspace.delete', at('link'), true)).toEqual({ success: true })
  expect(existsSync(at('project/inner'))).toBe(true)
  expect(await ask('workspace.delete', at('project'), true)).toEqual({ success: true })
  expect(readdirSync(root)).toEqual([])
})

it('reads texts, marks undecodable ones, and saves in the order of the calls', async () => {
  const latin = Uint8Array.from([0x67, 0x72, 0xfc, 0x6e]) // "grün"
  writeFileSync(at('latin.txt'), latin)
  expect(await ask('workspace.readFile', at('latin.txt'))).toMatchObject({ undecodable: true })
  writeFileSync(at('names.csv'), encodeText('姓名\r\n张三\r\n', { encoding: 'GBK', hasByteOrderMark: false }))
  expect(await ask('workspace.readFile', at('names.csv'))).toMatchObject({ encoding: 'GBK' })
  expect(await ask('workspace.readFile', at('missing.txt'))).toMatchObject({
    error: expect.stringContaining('不存在'),
  })
  const texts = Array.from({ length: 20 }, (_, index) => `${index}`.repeat(100_000 - index * 4000))
  await Promise.all(texts.map((text) => ask('workspace.writeFile', at('a.txt'), text)))
  expect(await ask('workspace.readFile', at('a.txt'))).toMatchObject({ content: texts.at(-1) })
})

it('saves a text in the encoding that the user has chosen, unless the file has another one by now', async () => {
  const save = () => ask('workspace.writeFile', at('old.txt'), '價格', undefined, { from: 'Big5' })
  writeFileSync(at('old.txt'), Buffer.from('bbf9', 'hex')) // 價
  await save()
  expect(readFileSync(at('old.txt'), 'hex')).toBe('bbf9aee6')
  write('old.txt', '價格：10')
  await save()
  expect(read('old.txt')).toBe('價格')
})

it.runIf(process.platform === 'linux')(
  'does not replace a file that another program is writing',
  async () => {
    write('log.txt', 'one\n')
    const { version } = (await ask('workspace.readFile', at('log.txt'))) as { version: string }
    const writer = spawn('sh', ['-c', `exec 3>>'${at('log.txt')}'; echo ready; read line; echo two >&3`])
    await once(writer.stdout, 'data')
    const save = () => ask('workspace.writeFile', at('log.txt'), 'one\nmine\n', version)
    expect(await save()).toMatchObject({
      success: false,
      found: 'another',
      error: expect.stringContaining('正在写'),
    })
    writer.stdin.end('\n')
    await once(writer, 'exit')
    expect(read('log.txt')).toBe('one\ntwo\n')
  },
)

it('does not overwrite a text that changed after the user read it', async () => {
  const save = (text: string, replaces?: string) => ask('workspace.writeFile', at('a.txt'), text, replaces)
  write('a.txt', '\uFEFFseen')
  const { version } = (await ask('workspace.readFile', at('a.txt'))) as { version: string }
  const saved = (await save('mine', version)) as { version: string }
  expect(await save('mine again', saved.version)).toMatchObject({ success: true })
  expect(read('a.txt')).toBe('\uFEFFmine again')
  expect(await save('late', saved.version)).toMatchObject({ success: false, found: 'another' })
  rmSync(at('a.txt'))
  expect(await save('late', saved.version)).toMatchObject({ success: false, found: 'nothing' })
  expect(existsSync(at('a.txt'))).toBe(false)
  expect(await save('anew')).toMatchObject({ success: true })
  rmSync(at('project'), { recursive: true })
  expect(await ask('workspace.writeFile', at('project/a.txt'), 'anew')).toMatchObject({ success: true })
})

it('opens and saves files by dialog', async () => {
  expect(await ask('file.open')).toBeNull()
  expect(await ask('file.saveAs', 'text')).toBeNull()
  chosen = at('project/new.txt')
  expect(await ask('file.saveAs', 'text', 'x')).toMatchObject({ path: chosen, name: 'new.txt' })
  expect(await ask('file.open')).toEqual({
    path: chosen,
    name: 'new.txt',
    content: 'text',
    encoding: 'UTF-8',
  })
  expect(await ask('file.save', at('project/new.txt/x.txt'), '')).toMatchObject({ success: false })
  expect(JSON.parse(read('user-data/recent-files.json'))).toMatchObject([{ path: chosen }])
})

it('sends changes to the watching window until it closes', async () => {
  expect(await ask('workspace.watch', at('missing'))).toBe(false)
  expect(await ask('workspace.watch', at('project'))).toBe(true)
  expect(await ask('workspace.watch', at('project'))).toBe(true)
  write('project/a.txt', '')
  const change = { workspacePath: at('project'), event: expect.any(String), filename: 'a.txt' }
  await vi.waitFor(() => expect(windows[0]?.sent).toEqual([['workspace.onFileChanged', change]]))
  windows[0]?.close()
  write('project/b.txt', '')
  await new Promise((resolve) => setTimeout(resolve, 300))
  expect(windows.map(({ sent }) => sent.length)).toEqual([1, 0])
})

it('watches a folder that was deleted and created again, even if a process still runs in the old one', async () => {
  const shell = spawn('sleep', ['30'], { cwd: at('project') })
  expect(await ask('workspace.watch', at('project'))).toBe(true)
  rmSync(at('project'), { recursive: true })
  expect(await ask('workspace.watch', at('project'))).toBe(false)
  mkdirSync(at('project'))
  expect(await ask('workspace.watch', at('project'))).toBe(true)
  write('project/new.txt', '')
  const change = { workspacePath: at('project'), event: expect.any(String), filename: 'new.txt' }
  await vi.waitFor(() => expect(windows[0]?.sent).toContainEqual(['workspace.onFileChanged', change]))
  shell.kill()
})
