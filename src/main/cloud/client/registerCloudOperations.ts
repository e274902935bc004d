/*
 * Connects the names a page can call with the code for the cloud token, error reports, log lines
 * and sign-in by QR code.
 */
import type { Bridge } from '../../bridge/bridge'
import { writeStartupLog } from '../../base/program/startupLog'
import { reportClientError } from './clientErrors'
import { setCloudToken } from './cloudClient'
import { WechatLogin } from './wechatLogin'

export function registerCloudOperations(bridge: Bridge): void {
  bridge.handle('serverAuth', {
    setToken: (token) => {
      setCloudToken(token)
      return true
    },
  })
  bridge.handle('reportError', (report) => {
    reportClientError(report)
    return { success: true }
  })
  bridge.handle('log', {
    report: (level, message) =>
      writeStartupLog(`RENDERER_${String(level || 'log').toUpperCase()}`, String(message)),
  })
  // All windows share this one instance, and so its single pending sign-in.
  bridge.handle('wechat', new WechatLogin(bridge).handlers)
}
