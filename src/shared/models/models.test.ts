import { expect, it } from 'vitest'
import { builtInModels } from './modelMenu'
import { modelFacts } from './models'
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

it.each([
  ['gpt-4o-2024-08-06', 16_384, true],
  ['openai/gpt-4o-mini', 16_384, true],
  ['GLM-4.5V', 16_384, true],
  ['GLM-4.7-Flash', 131_072, false],
  ['deepseek-r1:8b', undefined, undefined],
])('knows the answer limit of %s (%s) and whether it accepts images (%s)', (name, answerLimit, vision) => {
  expect(modelFacts(name)).toMatchObject({ answerLimit, vision })
})
