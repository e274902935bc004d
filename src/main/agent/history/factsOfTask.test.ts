import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { getAppRoot } from '../../base/program/appFolders'
import { type AgentState, emptyState } from '../task/state/AgentState'
import { buildLoopSystemPrompt } from './buildLoopSystemPrompt'

let folder = ''
beforeAll(() => {
  folder = mkdtempSync(join(tmpdir(), 'prompt-'))
  mkdirSync(join(folder, 'empty'))
  writeFileSync(join(folder, 'package.json'), '{"name": "shop"}')
})
afterAll(() => rmSync(folder, { recursive: true, force: true }))

const prompt = (state: Partial<AgentState>) =>
  buildLoopSystemPrompt({ ...emptyState(), goal: '给商店加购物车', ...state })

test('the project and the folders are named once each', async () => {
  const place = { workspacePath: folder, allowedPaths: [folder, '/other'], goal: '修复 package.json 报错' }
  const text = await prompt(place)
  expect(text).toContain(`可以写入的目录：\n- ${folder}（工作区）\n- /other\n`)
  expect(text.match(/### 文件: package.json/g)).toHaveLength(1)
  expect(text).toContain('预览：package.json')
  expect(text).not.toContain('Quorvel 自身的目录')
  expect(await prompt({ workspacePath: join(getAppRoot()!, 'src') })).toContain('工作区是 Quorvel 自身的目录')
})

test('an empty workspace is called empty', async () => {
  expect(await prompt({ workspacePath: join(folder, 'empty') })).toContain('工作区是空的')
})
