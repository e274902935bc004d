/*
 * Answers requests for what the local service can't do. Each row of the table becomes a route that
 * throws a 501 error with the row's reason, so supporting one of these paths means removing its
 * row too.
 */
import { HttpError, type Route } from './routes'

const noCredits = '本机服务没有积分：在这里使用不扣积分'
const unsupported: [method: 'GET' | 'POST', path: string, reason: string][] = [
  ['POST', '/api/auth/phone/send-code', '本机服务不能发送短信'],
  ['POST', '/api/auth/phone/bind', '本机服务不能发送短信'],
  ['GET', '/api/credits/balance', noCredits],
  ['GET', '/api/credits/transactions', noCredits],
  ['GET', '/api/credits/grants', noCredits],
  ['GET', '/api/credits/packs', noCredits],
  ['GET', '/api/credits/invite', '本机服务只在这台电脑上，不能邀请别人'],
]

/** Routes that only a company's service can support. They return an error with the reason. */
export const unsupportedRoutes: Route[] = [
  ...unsupported.map(([method, path, reason]): Route => ({
    method,
    path,
    access: 'account',
    handle() {
      throw new HttpError(501, reason)
    },
  })),
  {
    method: 'GET',
    path: '/api/auth/wechat/config',
    access: 'open',
    // A normal reply instead of a 501, so that the caller can read from it that this is turned
    // off.
    handle: () => ({ enabled: false, configured: false }),
  },
]
