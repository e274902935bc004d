import { mkdtemp, rm, utimes, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { Document, Packer, Paragraph } from 'docx'
import excel from 'exceljs'
import { afterAll, beforeAll, expect, test } from 'vitest'
import type { GeneratedFile } from '../../../shared/agent/work'
import type { ModificationType } from '../classify/classification'
import type { AgentState } from '../task/state/AgentState'
import { agentModeClassification } from './classifyGoal'
import { scriptedNodes, scriptedServices, startTask } from '../testAgent'

let folder = ''
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'earlier-'))
  await writeFile(join(folder, '周报.md'), '# 第一章')
  await writeFile(join(folder, '月报.md'), '原来的话')
  await utimes(join(folder, '月报.md'), 1, 1)
  const changedInWord = new Document({ sections: [{ children: [new Paragraph('用户改过的话')] }] })
  await writeFile(join(folder, '月报.docx'), await Packer.toBuffer(changedInWord))
  const workbook = new excel.Workbook()
  workbook.addWorksheet('库存').addRows([
    ['品名', '数量'],
    ['纸', 3],
  ])
  await workbook.xlsx.writeFile(join(folder, '库存.xlsx'))
})
afterAll(() => rm(folder, { recursive: true }))

const fileOf = (name: string): GeneratedFile => {
  const type = name.split('.').at(-1) ?? ''
  return { name, path: join(folder, name), type, changeType: 'added' }
}

test.each<[ModificationType, string, string]>([
  ['chapter', '周报.docx', '# 第一章'],
  ['chapter', '月报.docx', '用户改过的话'],
  [
    'xlsx-append',
    '库存.xlsx',
    '## 库存（2 行 × 2 列）\n\n|  | A | B |\n| --- | --- | --- |\n| 1 | 品名 | 数量 |\n| 2 | 纸 | 3 |',
  ],
  ['none', '周报.docx', ''],
])('a change of the kind %s to %s begins with its text', async (type, name, text) => {
  const states: AgentState[] = []
  const { nodes } = scriptedNodes({
    execute: async (state) => (states.push(state), { completedByLLM: true }),
  })
  const modification = { type, description: '改一改', needsPreviousFile: true }
  const services = {
    ...scriptedServices(nodes),
    createClassifier: () => ({
      classify: async () => ({
        ...agentModeClassification,
        category: 'doc-gen' as const,
        modification,
        relatedToPrevious: true,
      }),
    }),
  }
  const files = [fileOf(name)]
  const conversationHistory = [{ goal: '写周报', result: '好', files }]
  const options = { metadata: { mode: 'chat', conversationHistory } }
  await startTask({ goal: '改一改', options, services }).result
  expect(states[0]).toMatchObject({ previousDraft: text, isModification: text !== '' })
  expect(states[0]?.goal).toContain('【接续前序任务】前序目标：写周报')
})
