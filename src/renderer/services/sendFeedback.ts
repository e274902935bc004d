import { accountRequest } from './accountRequest'
import { API_ENDPOINTS } from './serverApi'

/** Sends feedback to the cloud service, as an error report. */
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
