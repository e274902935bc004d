import { PassThrough } from 'node:stream'
import { EventEmitter } from 'node:events'
import type { WebSocket } from 'ws'
import { expect, test, vi } from 'vitest'
import { encodeFrame } from '../../../shared/wireCodec'
import { PageWindow, placeOnScreen, type PageWindowHost } from './pageWindow'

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

test.each([
  ['is shown', { left: 200, top: 50 }, false],
  ['is shown by more than half', { left: -600, top: 0 }, false],
  ['was on a missing monitor to the right', { left: 1782, top: 50 }, true],
  ['was on a missing monitor above', { left: 200, top: -1000 }, true],
])('moves a window onto the screen only if necessary: it %s', (_, place, isMoved) => {
  const size = { width: 1400, height: 900 }
  const moved = placeOnScreen({ ...place, ...size }, { left: 0, top: 0, width: 1920, height: 1080 })
  expect(moved).toEqual(isMoved ? { left: 260, top: 90, ...size } : undefined)
})
