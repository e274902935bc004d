/*
 * Signs in by QR code through the bridge, against a test cloud service, and compares the statuses
 * that the page receives. Both tests share one bridge and its one pending sign-in, but each has
 * its own window, so their events stay apart. The first leaves nothing pending, because a
 * confirmed sign-in is dropped.
 */
import { afterAll, beforeAll, describe, expect, it, vi } from 'vitest'
import type { WechatQr } from '../../../shared/hostApi/cloud'
import { Bridge } from '../../bridge/bridge'
import { TestWindow } from '../../bridge/testWindow'
import { TestCloud } from '../local/testCloud'
import { registerCloudOperations } from './registerCloudOperations'

const bridge = new Bridge()
registerCloudOperations(bridge)

describe('WeChat sign-in by QR code', () => {
  let cloud: TestCloud
  beforeAll(async () => void (cloud = await TestCloud.start({ simulatedPayment: true })))
  afterAll(() => cloud.stop())
  const statuses = (window: TestWindow) => window.events.map(({ value }) => value.status)

  it('sends the account to the calling page once the code was scanned', async () => {
    const window = new TestWindow(bridge)
    const { data } = await window.call<{ data: WechatQr }>('wechat.beginLogin')
    expect(statuses(window)).toEqual(['waiting'])
    const page = await (await fetch(data.qrUrl)).text()
    expect(page).toContain('模拟扫码并登录')
    // Takes the place of the phone. The client learns of it by polling, two seconds after the
    // start at the earliest, hence the wait.
    await fetch(data.qrUrl, { method: 'POST' })
    await vi.waitFor(() => expect(statuses(window)).toEqual(['waiting', 'confirmed']), 10_000)
    const { token, account } = window.events[1]!.value as { token: string; account: { id: string } }
    const me = await cloud.ask('/api/auth/me', { token })
    expect(me.data).toMatchObject({ id: account.id, loginMethod: 'wechat', nickname: '微信用户' })
  })

  it('notifies the page when it is cancelled, but not when it is restarted', async () => {
    const window = new TestWindow(bridge)
    await window.call('wechat.beginLogin')
    await window.call('wechat.beginLogin')
    await window.call('wechat.cancel')
    await window.call('wechat.cancel')
    // Neither the restart nor the second cancel, which finds nothing pending, adds an event.
    expect(statuses(window)).toEqual(['waiting', 'waiting', 'canceled'])
  })
})
