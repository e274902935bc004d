import { accountRequest } from './accountRequest'
import { API_ENDPOINTS } from './serverApi'

/** Goes the way of error reports, which the cloud service keeps. */
export const sendFeedback = (message: string, contact: string) =>
  accountRequest<void>(API_ENDPOINTS.errorReport, {
    method: 'POST',
    body: JSON.stringify({
      level: 'warn',
      source: 'desktop-renderer',
      scope: 'feedback',
      message,
      meta: contact ? { contact } : {},
      appVersion: window.hostApi?.versions.app ?? 'unknown',
      os: window.hostApi?.platform ?? 'unknown',
    }),
  })
