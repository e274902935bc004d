import { writeStartupLog } from '../../../base/program/startupLog'
import type { Route } from '../routes'

/** Nobody administers this service: its settings stay at their defaults, and reports go to the program's own log. */
export const administrationRoutes: Route[] = [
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
