import { expect, it, vi } from 'vitest'
import { MessageReader, writtenMessage } from './MessageReader'

it('reads messages in any pieces, and continues after invalid ones', () => {
  const logged = vi.spyOn(console, 'error').mockReturnValue()
  const read: unknown[] = []
  const reader = new MessageReader('test', (message) => read.push(message))
  const [first, second] = [{ text: '多字节 😀' }, { text: 'next' }]
  for (const byte of writtenMessage(first)) reader.read(Buffer.from([byte]))
  const secret = 'Content-Length: 8\r\n\r\n{"secret'
  reader.read(
    Buffer.concat([
      Buffer.from(`a line of a log\n${secret}`),
      writtenMessage(second),
      Buffer.from('X: 1\r\n\r\n{}'),
    ]),
  )
  reader.read(writtenMessage(first))
  expect(read).toEqual([first, second, first])
  expect(logged).toHaveBeenCalledTimes(2)
  expect(logged.mock.calls.join()).not.toContain('secret')
  logged.mockRestore()
})
