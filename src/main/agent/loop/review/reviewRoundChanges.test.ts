import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterEach, beforeEach, expect, it } from 'vitest'
import type { ToolExecutionRecord } from '../../../../shared/agent/work'
import type { LLMMessage } from '../../../models/request/types'
import { abortError } from '../../../models/request/ModelError'
import { scriptedProvider } from '../../testAgent'
import { reviewRoundChanges } from './reviewRoundChanges'

let folder: string
beforeEach(() => (folder = mkdtempSync(join(tmpdir(), 'quorvel-review-'))))
afterEach(() => rmSync(folder, { recursive: true }))

function file(name: string, text: string): string {
  const path = join(folder, name)
  mkdirSync(dirname(path), { recursive: true })
  writeFileSync(path, text)
  return path
}

const write = (path: string, name = 'file-write'): ToolExecutionRecord => ({
  name,
  args: {},
  result: '',
  success: true,
  duration: 0,
  timestamp: 0,
  changedFiles: [path],
})

async function review(records: ToolExecutionRecord[], answer: string | Error = '{"status":"PASS"}') {
  const provider = scriptedProvider(answer)
  const result = await reviewRoundChanges({
    llmProvider: provider,
    goal: '做一个网页',
    workspacePath: join(folder, 'web'),
    allowedPaths: [],
    toolRecords: records,
    signal: new AbortController().signal,
  })
  const [request] = provider.asked as LLMMessage[][]
  const listing = String(request?.[1]?.content ?? '')
  return { result, files: [...listing.matchAll(/──── (.+) ────/g)].map(([, name]) => name), listing }
}

it('the reviewer reads what was written and what that imports, and nothing from outside', async () => {
  file('web/util.ts', 'export const a = 1')
  file('web/keys/secret.ts', 'export const key = 1')
  file('other/private.ts', 'export const own = 1')
  const main = file(
    'web/main.ts',
    `import { a } from './util'\nimport './keys/secret'\nimport '../other/private'\n${'x'.repeat(20_000)}`,
  )
  const env = file('web/.env.ts', 'KEY=1')
  const built = file('web/dist/main.js', '')
  const answer = '{"status":"FIX","summary":"少了出错处理","issues":[{"file":"main.ts","line":3}]}'
  const { result, files, listing } = await review(
    [write(main), write(env), write(built, 'shell-exec')],
    answer,
  )
  expect(files).toEqual(['main.ts', 'util.ts'])
  expect(listing).toContain('文件过长已截断')
  expect(result).toMatchObject({ status: 'FIX', issues: [{ file: 'main.ts', line: 3 }] })
})

it('the other end of a call between the processes of a desktop program is read too', async () => {
  file('web/package.json', '{}')
  file('web/main/save.js', "ipcMain.handle('save', save)")
  file('web/main/load.js', "ipcMain.handle('load', load)")
  file('web/preload.js', "contextBridge.exposeInMainWorld('api', {})")
  file('web/node_modules/a/b.js', "ipcMain.handle('save', save)")
  const page = file('web/page/page.js', "ipcRenderer.invoke('save', text)")
  expect((await review([write(page)])).files).toEqual(['page/page.js', 'preload.js', 'main/save.js'])
})

it.each([
  ['nothing was written', () => []],
  ['only a text was written', () => [write(file('web/诗.txt', '春'))]],
  ['a part was replaced', () => [write(file('web/a.ts', 'a'), 'replace-in-file')]],
])('nobody is asked when %s', async (_, records) => {
  const { result, files } = await review(records(), '{"status":"FAIL"}')
  expect(result.status).toBe('PASS')
  expect(files).toEqual([])
})

it('a reviewer that fails lets the work pass', async () => {
  const { result } = await review([write(file('web/a.ts', 'a'))], abortError())
  expect(result).toEqual({ status: 'PASS', summary: '代码审查 LLM 调用失败，保守视为通过', issues: [] })
})
