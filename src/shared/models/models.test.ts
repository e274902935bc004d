import { expect, it } from 'vitest'
import { builtInModels } from './modelMenu'
import { closestModel, modelFacts } from './models'
import { modelServices } from './services'

it('knows every model that it offers', () => {
  for (const { id } of builtInModels.filter(({ id }) => id !== 'auto')) {
    const { contextLength, answerLimit, price } = modelFacts(id)
    expect(contextLength, id).toBeGreaterThan(answerLimit!)
    expect(price, id).toBeDefined()
  }
})

it('knows the context length of all default models and other common ones', () => {
  const usual = modelServices.flatMap(({ usualModel = [] }) => usualModel)
  const others = [
    'qwen3:8b',
    'qwen3-coder-plus',
    'qwen-coder-plus',
    'codestral-latest',
    'mistral-large-latest',
  ]
  const unknown = [...usual, ...others].filter((name) => !modelFacts(name).contextLength)
  expect(unknown).toEqual([])
})

it.each<[name: string, contextLength?: number, answerLimit?: number, vision?: boolean]>([
  ['gpt-4o-2024-08-06', 128_000, 16_384, true],
  ['openai/gpt-4o-mini', 128_000, 16_384, true],
  ['gpt-5.4-mini', 400_000, 128_000, true],
  ['GLM-4.5V', 64_000, 16_384, true],
  ['GLM-4.7-Flash', 200_000, 131_072, false],
  ['claude-opus-4-20250514', 200_000, 32_000, true],
  ['claude-opus-4-6', 1_000_000, 128_000, true],
  ['deepseek-r1:8b', 131_072],
])('knows how much %s reads and writes, and whether it sees', (name, contextLength, answerLimit, vision) => {
  expect(modelFacts(name)).toMatchObject({ contextLength, answerLimit, vision })
})

it.each([
  ['claude-opus-9-1', 'claude-opus-5-5'],
  ['gpt-9.2-luna', 'gpt-6-luna'],
  ['kimi-k9.1-pro', 'kimi-k3'],
  ['doubao-seed-9-1-pro-290915', 'doubao-seed-1-8-251215'],
])('takes %s, which came later, for as able as %s', (newer, listed) => {
  expect(modelFacts(newer)).toEqual(modelFacts(listed))
})

it('does not claim of a newer model that it can’t see', () => {
  expect(modelFacts('glm-5.3').vision).toBe(false)
  expect(modelFacts('glm-5.9')).toEqual({ ...modelFacts('glm-5.3'), vision: undefined })
})

it.each([
  ['gpt-5.4', ['gpt-6.2-sol', 'gpt-5.4'], 'gpt-5.4'],
  ['gpt-5.4', ['gpt-7-sol', 'gpt-7', 'gpt-4.1'], 'gpt-7'],
  ['claude-sonnet-5', ['claude-opus-6', 'claude-sonnet-6', 'claude-sonnet-4'], 'claude-sonnet-6'],
  ['deepseek-chat', ['deepseek-v4-pro', 'deepseek-flash'], 'deepseek-flash'],
  ['any', [], undefined],
])('replaces %s in %j by %s', (wanted, names, closest) => {
  expect(closestModel(wanted, names)).toBe(closest)
})
