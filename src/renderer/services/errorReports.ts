import type { ClientErrorReport } from '../../shared/hostApi/shell'

const LONGEST_ARGUMENT = 2000

/** An error's stack or message, a text as it is, anything else as JSON. */
export function stringifyError(value: unknown): string {
  if (value instanceof Error) return value.stack || value.message
  if (typeof value === 'string') return value
  try {
    return JSON.stringify(value) ?? String(value)
  } catch {
    return String(value)
  }
}

/** Tells the main process, which hides secrets and passes it on. What can't be told is dropped, or it would report itself. */
export function sendErrorReport(report: ClientErrorReport): void {
  window.hostApi?.reportError({ source: 'desktop-renderer', ...report }).catch(() => {})
}

/** From here on the page's warnings and errors are reports, and its console is silent. */
export function installRendererErrorHooks(): void {
  console.log = console.info = console.debug = () => {}
  for (const level of ['warn', 'error'] as const) {
    console[level] = (...values: unknown[]) =>
      sendErrorReport({
        level,
        message: values.map((value) => stringifyError(value).slice(0, LONGEST_ARGUMENT)).join(' '),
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

/** Stands where the page would, and gives way should it still come. */
export function showFatalError(text: string): void {
  const block = document.createElement('pre')
  block.style.cssText = 'padding: 40px; overflow: auto; color: #ff6b6b; white-space: pre-wrap'
  block.textContent = text
  document.getElementById('root')?.replaceChildren(block)
  document.getElementById('splash-screen')?.remove()
}
