/*
 * Turns console warnings and errors, and reports handed over directly, into masked and shortened
 * posts to the cloud service. `installErrorCapture` wraps the console methods and feeds
 * `reportClientError`, which returns at once while the request goes on in the background. One
 * counter for the whole process bounds the reports that are accepted or under way.
 */
import { platform, release } from 'node:os'
import { inspect } from 'node:util'
import type { ClientErrorReport } from '../../../shared/hostApi/shell'
import { maskSecrets } from '../../base/program/maskSecrets'
import { askCloud, hasCloudToken } from './cloudClient'

const maxReports = 300
const maxMessageLength = 4_000
const maxStackLength = 20_000

let sentReports = 0
let appVersion = 'unknown'

/** Reports an error to the cloud service. Never throws or logs, because that would be reported again. */
export function reportClientError(report: ClientErrorReport): void {
  if (!hasCloudToken() || sentReports >= maxReports) return
  // Counted before the request, so a burst within one tick can't pass the limit. A report that
  // isn't accepted gives its place back.
  sentReports++
  void sendReport(report).then((accepted) => {
    if (!accepted) sentReports--
  })
}

async function sendReport(report: ClientErrorReport): Promise<boolean> {
  try {
    const reply = await askCloud('/api/error-log/report', { method: 'POST', body: reportBody(report) })
    return reply.kind === 'answer'
  } catch {
    return false // the details can't be converted to JSON
  }
}

function reportBody({
  level = 'error',
  source = 'desktop-main',
  scope,
  message,
  stack,
  meta,
}: ClientErrorReport) {
  // Masking comes before cutting, because a secret cut in half might no longer be recognised.
  return {
    level,
    source,
    scope,
    message: maskSecrets(String(message)).slice(0, maxMessageLength),
    stack: stack ? maskSecrets(stack).slice(0, maxStackLength) : null,
    meta: meta && (JSON.parse(JSON.stringify(meta, maskField)) as unknown),
    appVersion,
    os: `${platform()} ${release()}`,
  }
}

/**
 * `JSON.stringify` calls this for nested properties too. `{ apiKey: 'sk-1', at: 3 }` becomes `{
 * apiKey: '***', at: 3 }`, since numbers and objects pass through.
 */
function maskField(name: string, value: unknown): unknown {
  if (typeof value !== 'string') return value
  if (/key|token|secret|passw|authorization|cookie/i.test(name)) return '***'
  return maskSecrets(value).slice(0, maxMessageLength)
}

/** Reports all further warnings and errors of this process, and disables `console.log`, `info` and `debug`. */
export function installErrorCapture(options: { appVersion: string }): void {
  appVersion = options.appVersion
  console.log = console.info = console.debug = () => {}
  for (const level of ['warn', 'error'] as const) {
    // Bound before the replacement, so the wrapper still prints and doesn't call itself.
    const print = console[level].bind(console)
    console[level] = (...values: unknown[]) => {
      print(...values)
      reportClientError({
        level,
        scope: 'console',
        message: values.map(asText).join(' '),
        stack: values.find((value) => value instanceof Error)?.stack,
      })
    }
  }
}

function asText(value: unknown): string {
  if (value instanceof Error) return value.message
  return typeof value === 'string' ? value : inspect(value, { depth: 3, breakLength: Infinity })
}
