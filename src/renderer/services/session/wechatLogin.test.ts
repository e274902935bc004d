import { afterEach, expect, it, vi } from 'vitest'
import { createTestPage, loadServices } from '../testPage'

afterEach(() => vi.unstubAllGlobals())

const config = { enabled: true, configured: true, mode: 'subscribe', simulated: false }

it('returns a QR code and signs in after the confirmation', async () => {
  const page = createTestPage()
  page.hostApi.wechat.getConfig.mockResolvedValue({ success: true, data: config })
  page.hostApi.wechat.beginLogin.mockResolvedValue({ success: true, data: { qrUrl: 'https://qr.test' } })
  const { auth } = await loadServices()
  const onEvent = vi.fn()

  expect(await auth.startWechatLogin({ onEvent })).toMatchObject({
    mode: 'qr',
    qrUrl: 'https://qr.test',
    loginMode: 'subscribe',
  })
  page.reportWechat({ status: 'confirmed', token: 't', account: { id: 'w1', username: 'wx_1' } })
  const user = { id: 'w1', nickname: '微信用户', avatar: '', loginMethod: 'wechat', username: 'wx_1' }
  expect(onEvent).toHaveBeenLastCalledWith({ status: 'confirmed', user })
  expect(auth.getCurrentUser()).toEqual(user)

  auth.logout()
  page.reportWechat({ status: 'confirmed', token: 't', account: { id: 'w1', username: 'wx_1' } })
  expect(auth.getCurrentUser()).toBeNull()
})

const offline = { success: false, error: '' }
it.each([
  ['no settings', offline, offline, 'unreachable', '无法连接登录服务，请检查网络或联系管理员'],
  ['not set up', { ...config, configured: false }, offline, 'unconfigured', '微信登录尚未配置，请联系管理员'],
  [
    'switched off',
    { ...config, configured: false, enabled: false },
    offline,
    'disabled',
    '微信登录已关闭，请联系管理员',
  ],
  ['a refusal', config, { success: false, error: '稍后再试', code: 'qr' }, 'qr', '稍后再试'],
  ['an empty answer', config, { success: true, data: {} }, 'error', '获取二维码失败，请稍后重试'],
])('reports why there is no QR code: %s', async (_, settings, start, reason, message) => {
  const page = createTestPage()
  page.hostApi.wechat.getConfig.mockResolvedValue(
    'mode' in settings ? { success: true, data: settings } : settings,
  )
  page.hostApi.wechat.beginLogin.mockResolvedValue(start)
  const { auth } = await loadServices()
  const onEvent = vi.fn()

  expect(await auth.startWechatLogin({ onEvent })).toEqual({ mode: 'unavailable', reason })
  expect(onEvent).toHaveBeenCalledExactlyOnceWith({ status: 'error', message })
})
