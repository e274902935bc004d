/*
 * Checks, without a socket, that property paths on the host proxy turn into named calls and
 * subscriptions, and that a value survives being encoded into a frame and decoded again.
 */
import { expect, test, vi } from 'vitest'
import { decodeFrame, encodeFrame, type ToPage } from '../shared/wireCodec'
import { createHostApi } from './hostApi'

const facts = {
  pathOfFile: async () => null,
  platform: 'linux',
  versions: { app: '1', runtime: '1', desktopShell: '1' },
  serverConfig: { SERVER_URL: '', EXTERNAL_API_KEY: '' },
  hasAgentsPage: false,
}

test('members of hostApi become operations and subscriptions named by their path', async () => {
  const call = vi.fn(async () => 'answer')
  const subscribe = vi.fn(() => () => {})
  const hostApi = createHostApi(facts, { call, subscribe })
  const listener = () => {}
  expect(hostApi.platform).toBe('linux')
  expect(await hostApi.agent.trajectory.load('task-1')).toBe('answer')
  expect(call).toHaveBeenCalledWith('agent.trajectory.load', ['task-1'])
  hostApi.workspace.onFileChanged(listener)
  expect(subscribe).toHaveBeenCalledWith('workspace.onFileChanged', listener)
  // The proxy keeps each member it makes, so reading it again must return the same function.
  expect(hostApi.workspace.readFile).toBe(hostApi.workspace.readFile)
  // Resolving a promise looks for a `then` member. The proxy returns undefined for it, so the
  // result is the proxy itself.
  expect(await Promise.resolve(hostApi.workspace)).toBe(hostApi.workspace)
})

test('encoding preserves bytes and undefined', () => {
  const value = {
    bytes: new Uint8Array([0, 255, 7]),
    buffer: Buffer.from('字'),
    none: undefined,
    list: [undefined, null],
  }
  const frame = decodeFrame<ToPage & { kind: 'answer' }>(encodeFrame({ kind: 'answer', id: 1, value }))
  expect(frame.value).toEqual({ ...value, buffer: new Uint8Array(Buffer.from('字')) })
  // `toEqual` treats a missing key like an undefined value, so the key needs its own check.
  expect(Object.keys(frame.value as object)).toContain('none')
})
