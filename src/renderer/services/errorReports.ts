import type { ClientErrorReport } from '../../shared/hostApi/shell'

const MAX_ARGUMENT_LENGTH = 2000

/** Returns an error's stack or message, a string as it is, or anything else as JSON. */
export function stringifyError(value: unknown): string {
  if (value instanceof Error) return value.stack || value.message
  if (typeof value === 'string') return value
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    return String(value)
  }
}

/**
 * Sends an error to the main process, which removes secrets and forwards it. Failures are ignored, because
 * reporting them would cause an endless loop.
 */
export function sendErrorReport(report: ClientErrorReport): void {
  window.hostApi?.reportError({ source: 'desktop-renderer', ...report }).catch(() => {})
}

/** Reports warnings, errors and unhandled rejections to the main process, and silences the console. */
export function installRendererErrorHooks(): void {
  console.log = console.info = console.debug = () => {}
  for (const level of ['warn', 'error'] as const) {
    console[level] = (...values: unknown[]) =>
      sendErrorReport({
        level,
        message: values.map((value) => stringifyError(value).slice(0, MAX_ARGUMENT_LENGTH)).join(' '),
        stack: values.find((value): value is Error => value instanceof Error && !!value.stack)?.stack ?? null,
      })
  }
  window.addEventListener('error', ({ error, message }: ErrorEvent) => {
    const text = error instanceof Error ? error.message : message
    const stack = error instanceof Error ? (error.stack ?? null) : null
    sendErrorReport({ level: 'error', scope: 'window.onerror', message: text, stack })
    if (!document.getElementById('root')?.firstElementChild) showFatalError(`Error: ${text}\n${stack ?? ''}`)
  })
  window.addEventListener('unhandledrejection', ({ reason }: PromiseRejectionEvent) => {
    const error = reason instanceof Error ? reason : new Error(stringifyError(reason))
    const { message, stack = null } = error
    sendErrorReport({ level: 'error', scope: 'unhandledrejection', message, stack })
  })
}

/** Shows an error instead of the page. React replaces it if the page is rendered later. */
export function showFatalError(text: string): void {
  const block = document.createElement('pre')
  block.style.cssText = 'padding: 40px; overflow: auto; color: #ff6b6b; white-space: pre-wrap'
  block.textContent = text
  document.getElementById('root')?.replaceChildren(block)
  document.getElementById('splash-screen')?.remove()
}
