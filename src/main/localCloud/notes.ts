import { writeStartupLog } from '../system/startupLog'
import { memoryRoutes } from './memories'
import type { Notices } from './notices'
import type { Route } from './routes'

/** What accounts are told, what they want remembered, and what they report. */
export function noteRoutes(folder: string, notices: Notices): Route[] {
  return [
    ...memoryRoutes(folder),
    ...notices.routes,
    /** Nobody administers this service, so all settings stay at their defaults. */
    { method: 'GET', path: '/api/admin/settings', access: 'account', answer: () => [] },
    {
      method: 'POST',
      path: '/api/error-log/report',
      access: 'account',
      answer: async (call) => {
        const { level, ...report } = await call.readBody()
        writeStartupLog(`REPORT_${String(level ?? 'error').toUpperCase()}`, JSON.stringify(report))
      },
    },
  ]
}
