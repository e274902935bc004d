/*
 * Checks the conversion between an agent's stored settings and the text a user types in the form.
 * Odd input goes through fieldsOf and must come out clamped, rounded down or replaced by a
 * default, and a stored agent must survive the trip through formOf and back.
 */
import { expect, it } from 'vitest'
import type { AgentDefinition } from '../../../shared/hostApi/agentManager'
import { fieldsOf, formOf, temperatureHint } from './agentForm'

it.each([
  ['0', 0, '🧊 精确'],
  ['0.5', 0.5, '⚖️ 平衡'],
  ['', 0.7, '⚖️ 平衡'],
  ['1.2', 1.2, '⚖️ 平衡'],
  ['1.3', 1.3, '🔥 创意'],
  ['9', 2, '🔥 创意'],
])('the temperature "%s" is stored as %d', (temperature, stored, hint) => {
  // The stored value is clamped but the hint reads the raw text, so "9" is stored as 2.
  expect(fieldsOf({ ...formOf(), temperature }).config).toMatchObject({ temperature: stored })
  expect(temperatureHint(temperature)).toBe(hint)
})

it.each([
  ['3.9', 3],
  ['', 0],
  ['-4', 0],
])('the limit of rounds "%s" is stored as %d', (maxIterations, stored) => {
  expect(fieldsOf({ ...formOf(), maxIterations }).config).toMatchObject({ maxIterations: stored })
})

it('editing an agent without changes keeps all its fields', () => {
  const agent: AgentDefinition = {
    ...{ id: 'a', name: '写作助手', icon: '🖋', color: '#123456', description: '', tags: ['文案'] },
    ...{ provider: 'openai', model: 'gpt-4o', createdAt: '', updatedAt: '' },
    config: {
      ...{ systemPrompt: '', temperature: 0, maxIterations: 12, autoApproveTools: false },
      enabledTools: ['of-a-plugin-that-is-gone'],
    },
  }
  // These four are not form fields, so fieldsOf must not return them.
  const { id: _, tags: __, createdAt: ___, updatedAt: ____, ...kept } = agent
  expect(fieldsOf(formOf(agent))).toEqual(kept)
})
