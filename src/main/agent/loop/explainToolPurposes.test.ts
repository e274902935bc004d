import { expect, it } from 'vitest'
import type { ToolCall } from '../../models/request/types'
import { scriptedProvider } from '../testAgent'
import { explainToolPurposes } from './explainToolPurposes'

const call = (id: string, name: string): ToolCall => ({
  id,
  type: 'function',
  function: { name, arguments: '{"path":"a.ts"}' },
})
const calls = [call('1', 'shell-exec'), call('2', 'replace-in-file'), call('3', 'shell-exec')]
const answer = `好的：[{"id":"1","purpose":" 了解 [入口] "},{"id":"3","purpose":""},null,{"id":"3","purpose":"${'长'.repeat(80)}"}] 完`
const signal = new AbortController().signal

async function purposesOf(text: string, toolCalls = calls, baseUrl = 'https://model.test', said = answer) {
  const provider = scriptedProvider(said)
  provider.config.baseUrl = baseUrl
  const told: unknown[] = []
  const stream = { emitToolPurpose: (purposes: unknown[]) => void told.push(...purposes) }
  await explainToolPurposes({ calls: toolCalls, text, goal: '修复', llmProvider: provider, stream, signal })
  return { told, asked: provider.asked }
}

it('a model that says nothing before its commands is asked why it runs them', async () => {
  const { told, asked } = await purposesOf('')
  expect(told).toEqual([
    { toolCallId: '1', purpose: '了解 [入口]' },
    { toolCallId: '3', purpose: '长'.repeat(60) },
  ])
  expect(JSON.stringify(asked)).not.toContain('replace-in-file')
})

it.each([
  ['one that has said it', ['我先看看入口文件。']],
  ['one on this machine', ['', calls, 'http://localhost:11434']],
  ['for calls that need no word', ['', [call('1', 'replace-in-file')]]],
] as [string, Parameters<typeof purposesOf>][])('nobody asks %s', async (_, given) => {
  expect(await purposesOf(...given)).toEqual({ told: [], asked: [] })
})

it('an answer that holds no list tells nothing', async () => {
  expect((await purposesOf('', calls, undefined, '[{"id": "1", "purpose": "看')).told).toEqual([])
})
