/*
 * Calls the account operations through a real bridge, as a page would, against a test cloud with
 * its own folder and secret store. Each call of the helper builds new handlers over that same
 * storage, which is how a restart of the program is imitated.
 */
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import type { OperationResult } from '../../../shared/result'
import type { UserSession } from '../../../shared/hostApi/account'
import { Bridge } from '../../bridge/bridge'
import { TestCloud } from '../local/testCloud'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { registerAccountOperations } from './accountSession'
import { LocalAccounts } from './localAccounts'

let cloud: TestCloud
beforeAll(async () => void (cloud = await TestCloud.start()))
afterAll(() => cloud.stop())

/** Registers the handlers as at the start of the program. */
function startAccounts() {
  const bridge = new Bridge()
  registerAccountOperations(bridge, { accounts: new LocalAccounts(cloud.folder), secrets: cloud.secrets })
  return <Answer = OperationResult<UserSession>>(name: string, ...args: unknown[]) =>
    bridge.dispatch({} as ShellWindow, `account.${name}`, args) as Promise<Answer>
}

it('signs in to a local account and remembers it until sign-out', async () => {
  // The spaces around the name are deliberate: the session below must contain "lin", and signing
  // in with the same spaces must still find the account.
  const credentials = { username: ' lin ', password: 'secret-1' }
  const call = startAccounts()
  expect(await call('loginLocal', credentials)).toEqual({ success: false, error: '用户名或密码错误' })
  // Five characters, one fewer than the minimum. The refusal creates no account, so the next
  // registration can use the name.
  expect(await call('registerLocal', { ...credentials, password: 'short' })).toMatchObject({ success: false })
  const registered = await call('registerLocal', credentials)
  expect(registered).toMatchObject({ success: true, data: { username: 'lin', type: 'local' } })
  expect(await call('registerLocal', credentials)).toEqual({ success: false, error: '用户名已存在' })

  // New handlers find the session only through the stored secret, not through memory.
  const later = startAccounts()
  expect(await later('session')).toEqual({ ...registered, isLoggedIn: true })
  await later('logout')
  expect(await later('session')).toEqual({ success: true, data: null, isLoggedIn: false })
  expect(await later('loginLocal', credentials)).toMatchObject({ success: true })
  // Eight days exceed the session's seven. Only Date is faked, so that real timers and file access
  // keep working during the calls.
  vi.useFakeTimers({ now: Date.now() + 8 * 24 * 60 * 60_000, toFake: ['Date'] })
  expect(await later('session')).toMatchObject({ isLoggedIn: false })
  vi.useRealTimers()
})

it('signs in to accounts of the cloud service', async () => {
  await cloud.register('cloud-user')
  const call = startAccounts()
  const credentials = { username: 'cloud-user', password: 'secret-1' }
  expect(await call('loginSaaS', credentials)).toMatchObject({ success: true, data: { type: 'saas' } })
  const refused = await call('loginSaaS', { ...credentials, password: 'secret-2' })
  expect(refused).toEqual({ success: false, error: '用户名或密码错误' })
})
