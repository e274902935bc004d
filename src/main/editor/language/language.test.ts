/*
 * Runs the language operations against real language servers in a temporary project. One bridge
 * and one folder serve all tests, and a test window plays the page that calls operations and
 * receives events. The first two tests go through sessions that belong to a page, while the others
 * call the functions that open a text in a private server. Where a test waits for something that
 * arrives in the background, it polls.
 */
import { mkdirSync, mkdtempSync, readdirSync, realpathSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import type { EditorApi } from '../../../shared/hostApi/editor'
import type { LspMessageEvent, LspStartResult } from '../../../shared/hostApi/lsp'
import { Bridge } from '../../bridge/bridge'
import { TestWindow } from '../../bridge/testWindow'
import { diagnoseFile } from './diagnoseFile'
import { findSymbolRangeByLsp } from './findSymbolRangeByLsp'
import { registerLanguageOperations } from './registerLanguageOperations'

/**
 * The temporary folder may be a symbolic link. Diagnostics are matched to a file by comparing
 * whole paths, so a server that reports the resolved path would otherwise match nothing.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), 'language-')))
/**
 * Each odd part tests the conversion between paths and file URIs: "#" would start a fragment, and
 * a literal "%20" would become a space if it were decoded twice.
 */
const folder = join(root, 'C# 项目 100%20')
mkdirSync(join(folder, 'src'), { recursive: true })
// This file makes the folder a project. Without strict checks, the untyped parameter and the JSX
// element of the .tsx case below cause no errors of their own.
writeFileSync(
  join(folder, 'tsconfig.json'),
  '{ "compilerOptions": { "strict": false, "types": [], "jsx": "preserve" } }',
)
const bridge = new Bridge()
const languages = registerLanguageOperations(bridge)
// The sessions end before their project folder is removed.
afterAll(async () => {
  await languages.end()
  rmSync(root, { recursive: true })
})

type Answer<Operation extends keyof EditorApi> = Awaited<ReturnType<EditorApi[Operation]>>
const patient = { timeout: 100_000, interval: 100 } // many tests run at the same time

it('serves a page with diagnostics and requests until it is closed', { timeout: 200_000 }, async () => {
  const page = new TestWindow(bridge)
  const file = join(folder, 'src', '计算 #1.ts')
  const start = (language: string, extension: string) =>
    page.call<LspStartResult>('lsp.start', language, folder, extension)
  // Neither the language nor the extension is the same, but both belong to the TypeScript server,
  // so simultaneous starts have to share one session.
  const [{ sessionId }, other] = await Promise.all([
    start('typescript', 'ts'),
    start('javascriptreact', 'jsx'),
  ])
  expect(other).toEqual({ success: true, sessionId })
  // The file is never written to the disk, so the error can only come from the text sent here.
  await page.call('lsp.didOpen', sessionId, file, 'typescript', 'export const 数: string = 1\n')

  const diagnostics = () => page.call<Answer<'getDiagnostics'>>('editor.getDiagnostics', { filePath: file })
  await vi.waitFor(async () => expect((await diagnostics()).counts.errors).toBe(1), patient)
  const published = page.events.find(
    ({ value }) => (value as unknown as LspMessageEvent).message.method === 'textDocument/publishDiagnostics',
  )
  expect(published).toMatchObject({ name: 'lsp.onMessage', value: { sessionId } })

  const { uri } = (await diagnostics()) as { uri: string }
  // Character 13 is the name of the constant, because "export const " takes up characters 0 to 12.
  const hover = await page.call('editor.getHover', { sessionId, uri, line: 0, character: 13 })
  expect(JSON.stringify(hover)).toContain('const 数: string')

  await page.call('lsp.didChange', sessionId, file, 'export const 数: string = "1"\n', 2)
  await vi.waitFor(async () => expect((await diagnostics()).counts.errors).toBe(0), patient)
  page.userCloses()
  await vi.waitFor(async () => expect(await page.call('lsp.send', sessionId, {})).toEqual({ success: false }))
})

it('reports which server is missing', async () => {
  const warned = vi.spyOn(console, 'warn').mockReturnValue()
  const page = new TestWindow(bridge)
  const missing = (error: string) => ({ success: false, sessionId: '', error })
  // The expected text has no install command, because the settings of this server name no npm
  // package. Both cases presuppose that the server is not installed.
  expect(await page.call('lsp.start', 'lua', folder)).toEqual(
    missing('未找到语言服务器 lua-language-server，请安装后重试'),
  )
  // Two servers support Python; the message names the first in the list.
  expect(await page.call('lsp.start', 'python', folder)).toEqual(
    missing('未找到语言服务器 pyright-langserver，请安装（npm i -g pyright）后重试'),
  )
  expect(await page.call('lsp.start', 'cobol', folder)).toMatchObject({
    error: 'No LSP server configured for cobol',
  })
  // With an unknown session, a hover is just empty, but completions also carry an error, so that a
  // page can tell this from having no suggestions.
  const at = { sessionId: 'lsp-0-gone', uri: 'file:///a.ts', line: 0, character: 0 }
  expect(await page.call('editor.getHover', at)).toBeNull()
  expect(await page.call('editor.getCompletions', at)).toEqual({
    isIncomplete: false,
    items: [],
    error: 'Failed to send completion request',
  })
  warned.mockRestore()
})

// On Windows, programs have other names.
it.skipIf(process.platform === 'win32')(
  'does not wait for a server that has ended',
  async () => {
    const programs = join(root, 'bin')
    mkdirSync(programs)
    const server = `#!${process.execPath}
const reply = '{"jsonrpc":"2.0","id":1,"result":{}}'
process.stdin.on('data', (text) => {
  if (String(text).includes('didOpen')) process.exit()
  process.stdout.write('Content-Length: ' + reply.length + '\\r\\n\\r\\n' + reply)
})`
    writeFileSync(join(programs, 'pyright-langserver'), server, { mode: 0o755 })
    vi.stubEnv('PATH', `${programs}${delimiter}${process.env.PATH}`)
    // The 20 seconds of this test are shorter than the 45 seconds that a diagnosis may wait, so it
    // passes only if the end of the server ends the wait.
    expect(await diagnoseFile(join(folder, 'a.py'), 'a')).toBeUndefined()
    vi.unstubAllEnvs()
  },
  20_000,
)

it('finds a symbol by its name, and counts its declarations', async () => {
  const text =
    '// 😀\r\nclass A {\r\n  去() {\r\n    return 1\r\n  }\r\n  on() {}\r\n}\r\nfunction on() {}\r\n'
  const [found, first, none] = await Promise.all(
    [
      ['a.ts', '去'],
      ['a.ts', 'on'],
      ['a.md', 'on'],
    ].map(([name = '', symbol = '']) => findSymbolRangeByLsp(join(folder, name), text, symbol)),
  )
  expect(text.slice(found?.startByte, found?.endByte)).toBe('去() {\r\n    return 1\r\n  }')
  // The method and the function of the same name both count. No server supports .md, so that
  // answer is undefined.
  expect([first?.declarations, none]).toEqual([2, undefined])
})

// An empty list means that a server found no problems, undefined that none has checked the file.
// The text below the second "---" of the agent file would be invalid YAML, so the single message
// shows that it is left out.
it.each([
  [
    'src/a.tsx',
    "export const f = (a) => <b>it's {a}</b>\nlet n: number = ''\n",
    ["Type 'string' is not assignable to type 'number'."],
  ],
  ['agent.vesk', '---\nname: a\ntemperature: 5\n---\n请: 注意: 这里\n', [expect.stringMatching('2')]],
  ['a.yaml', 'a: 1\n', []],
  ['a.md', 'a', undefined],
])('checks %s with the rules of its project', async (name, text, messages) => {
  const file = join(folder, name)
  // The file on the disk stays empty, so the messages must come from the text that is passed in.
  writeFileSync(file, '')
  const temporary = mkdtempSync(join(root, 'temporary-'))
  vi.stubEnv('TMPDIR', temporary)
  const found = await diagnoseFile(file, text)
  vi.unstubAllEnvs()
  expect(found?.map(({ message }) => message)).toEqual(messages)
  // The private server is told to shut down without anyone waiting for it, so its temporary files
  // may disappear only after the answer.
  await vi.waitFor(() => expect(readdirSync(temporary)).toEqual([]), patient)
})
