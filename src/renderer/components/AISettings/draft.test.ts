import { beforeAll, expect, it, vi } from 'vitest'
import { createTestPage } from '../../services/testPage'
import type { Draft } from './draft'

const openai = 'https://api.openai.com/v1'
const deepseek = 'https://api.deepseek.com/v1'
const [openaiOrigin, deepseekOrigin] = ['https://api.openai.com', 'https://api.deepseek.com']

let draft: typeof import('./draft')
beforeAll(async () => {
  createTestPage()
  vi.resetModules()
  draft = await import('./draft')
  return () => vi.unstubAllGlobals()
})

it.each<[string, Draft, boolean, Draft['keys']]>([
  [
    'is used for the service that is chosen afterwards',
    { address: '', keys: { '': 'k' } },
    false,
    { [deepseekOrigin]: 'k' },
  ],
  [
    'moves to another service after it was rejected',
    { address: openai, keys: { [openaiOrigin]: 'k' } },
    false,
    { [deepseekOrigin]: 'k' },
  ],
  [
    'stays with the service that has accepted it',
    { address: openai, keys: { [openaiOrigin]: 'k' } },
    true,
    { [openaiOrigin]: 'k' },
  ],
  [
    'doesn’t replace a key that was typed for the other service',
    { address: openai, keys: { [openaiOrigin]: 'k', [deepseekOrigin]: 'd' } },
    false,
    { [deepseekOrigin]: 'd' },
  ],
])('a typed key %s', (_, before, isSettled, keys) => {
  expect(draft.withAddress(before, deepseek, isSettled)).toEqual({ address: deepseek, keys })
})

it.each([
  ['', 'sk-ant-1', 'https://api.anthropic.com'],
  [openai, 'sk-ant-1', 'https://api.anthropic.com'],
  [openai, 'sk-1', openai],
  ['https://relay.test/v1', 'sk-ant-1', 'https://relay.test/v1'],
])('at the address "%s", the key %s belongs to %s', (address, key, chosen) => {
  const after = draft.withKey({ address, keys: {} }, key)
  expect(after).toMatchObject({ address: chosen, keys: { [new URL(chosen).origin]: key } })
})
