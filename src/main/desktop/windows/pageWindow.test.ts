import { PassThrough } from 'node:stream'
import { EventEmitter } from 'node:events'
import type { WebSocket } from 'ws'
import { expect, test, vi } from 'vitest'
import { encodeFrame } from '../../../shared/wireCodec'
import { PageWindow, type PageWindowHost } from './pageWindow'

test('a closed window is heard out', async () => {
  const answer = vi.fn<PageWindowHost['answer']>()
  const window = new PageWindow({ answer } as unknown as PageWindowHost, { kind: 'main', url: '/' } as never)
  const socket = Object.assign(new EventEmitter(), { CLOSED: 3, readyState: 1, send() {}, terminate() {} })
  window.connect(socket as unknown as WebSocket, new PassThrough())
  const toldClosed = vi.fn()
  window.onClosed(toldClosed)

  const closed = window.closedByBrowser()
  socket.emit('message', encodeFrame({ kind: 'call', id: 1, operation: 'database.create', args: ['last'] }))
  expect(answer).toHaveBeenCalledWith(window, 'database.create', ['last'])
  expect(toldClosed).not.toHaveBeenCalled()
  socket.emit('close')
  await closed
  expect(toldClosed).toHaveBeenCalled()
})
