import { writeStartupLog } from '../../../base/program/startupLog'
import type { Route } from '../routes'

/**
 * Routes for administration. The local service has no administrator: settings keep their defaults, and error reports
 * are written to the program's log.
 */
export const administrationRoutes: Route[] = [
  { method: 'GET', path: '/api/admin/settings', access: 'account', handle: () => [] },
  {
    method: 'POST',
    path: '/api/error-log/report',
    access: 'account',
    handle: async (call) => {
      const { level, ...report } = await call.readBody()
      writeStartupLog(`REPORT_${String(level ?? 'error').toUpperCase()}`, JSON.stringify(report))
    },
  },
]
