import { PassThrough } from 'node:stream'
import { EventEmitter } from 'node:events'
import type { WebSocket } from 'ws'
import { expect, test, vi } from 'vitest'
import { encodeFrame } from '../../../shared/wireCodec'
import { PageWindow, type PageWindowHost } from './pageWindow'

test('handles the last calls of a closed window', async () => {
  const answer = vi.fn<PageWindowHost['handleCall']>()
  const window = new PageWindow(
    { handleCall: answer } as unknown as PageWindowHost,
    { kind: 'main', url: '/' } as never,
  )
  const socket = Object.assign(new EventEmitter(), { CLOSED: 3, readyState: 1, send() {}, terminate() {} })
  window.connect(socket as unknown as WebSocket, new PassThrough())
  const onClosed = vi.fn()
  window.onClosed(onClosed)

  const closed = window.closedByBrowser()
  socket.emit('message', encodeFrame({ kind: 'call', id: 1, operation: 'database.create', args: ['last'] }))
  expect(answer).toHaveBeenCalledWith(window, 'database.create', ['last'])
  expect(onClosed).not.toHaveBeenCalled()
  socket.emit('close')
  await closed
  expect(onClosed).toHaveBeenCalled()
})
