import { expect, it } from 'vitest'
import { readAddress, readKey } from './address'

it.each([
  ['https://api.openai.com', 'https://api.openai.com/v1', 'openai'],
  ['api.deepseek.com/v1/', 'https://api.deepseek.com/v1', 'openai'],
  ['http://api.deepseek.com/v1/chat/completions', 'https://api.deepseek.com/v1', 'openai'],
  ['https://api.deepseek.com/anthropic', 'https://api.deepseek.com/anthropic', 'anthropic'],
  ['https://open.bigmodel.cn', 'https://open.bigmodel.cn/api/paas/v4', 'openai'],
  ['https://api.anthropic.com/v1/messages', 'https://api.anthropic.com/v1', 'anthropic'],
  ['https：／／ai.example.com/v1', 'https://ai.example.com/v1', undefined],
  ['http：//192。168。1。7：8080/v1', 'http://192.168.1.7:8080/v1', undefined],
  ['curl "https://ai.example.com/v1/chat/completions" -d', 'https://ai.example.com/v1', undefined],
  ['https://gate.example.com/claude/v1/messages', 'https://gate.example.com/claude/v1', 'anthropic'],
  ['localhost:1234', 'http://localhost:1234', undefined],
  ['gpu-box:11434/v1', 'http://gpu-box:11434/v1', 'ollama'],
  ['192.168.1.7:8080/api/chat', 'http://192.168.1.7:8080', 'ollama'],
])('reads "%s" as %s', (text, baseUrl, protocol) => {
  expect(readAddress(text)).toEqual({ baseUrl, protocol })
})

it.each(['', 'sk-0123456789abcdef', '你好', 'https://', 'deepseek'])('takes "%s" for no address', (text) => {
  expect(readAddress(text)).toBeUndefined()
})

it.each([
  ' sk-abc\n',
  '"sk-abc"',
  '“sk-abc”',
  'Bearer sk-abc',
  'Authorization: Bearer sk-abc',
  'ｓｋ－ａｂｃ',
])('reads the key in "%s"', (text) => {
  expect(readKey(text)).toBe('sk-abc')
})
