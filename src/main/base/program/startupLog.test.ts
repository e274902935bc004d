import { expect, it } from 'vitest'
import { maskSecrets } from './maskSecrets'
import { logLine } from './startupLog'

it('writes any text as one line', () => {
  const time = new Date(0)
  expect(logLine('MAIN', 'one\r\n[1970] [MAIN] forged', time)).toBe(
    '[1970-01-01T00:00:00.000Z] [MAIN] one\\r\\n[1970] [MAIN] forged\n',
  )
  expect(logLine('RENDERER_\nX', 'x'.repeat(50_000), time).length).toBeLessThan(20_100)
})

it.each([
  ['{"apiKey":"se\\"cret","model":"m"}', '{"apiKey":***,"model":"m"}'],
  ["headers { Authorization: 'Bearer secret-value' }", 'headers { Authorization: *** }'],
  ['GET /x?access_token=secret&page=2', 'GET /x?access_token=***&page=2'],
  ['Authorization: Bearer secretsecret failed', 'Authorization: *** failed'],
  ['sent Bearer secretsecret, key sk-secretsecret', 'sent Bearer ***, key sk-***'],
  ['jwt eyJzZWNyZXQi.eyJzZWNyZXQi.sig-x', 'jwt ***'],
  ['https://user:secret@host/x', 'https://user:***@host/x'],
  ['used tokens: 512, max_tokens=1000, tokenizer: x', 'used tokens: 512, max_tokens=1000, tokenizer: x'],
])('masks %s', (text, masked) => {
  expect(maskSecrets(text)).toBe(masked)
})
