// Runs before the page's own code: applies the last theme, hides the splash screen and shows start-up errors.
{
  const SPLASH_LIMIT_MS = 8000
  const FADE_MS = 500
  const ERRORS_SHOWN_MS = 20_000

  const asText = (value) => {
    if (typeof value === 'string') return value
    try {
      // JSON.stringify returns undefined for undefined and for functions, so String supplies the
      // text.
      return JSON.stringify(value) ?? String(value)
    } catch {
      // Circular objects and BigInts make JSON.stringify throw.
      return String(value)
    }
  }

  // True until "app-ready". Later errors are still reported, but no longer shown on the page.
  let isStarting = true
  let errorBox
  let errorTimer

  const showStartError = (text) => {
    // Reported before the check below, so that errors after start-up, or before the body exists,
    // reach the log too.
    window.hostApi?.log.report('error', text).catch(() => {})
    if (!isStarting || !document.body) return
    if (!errorBox) {
      errorBox = document.createElement('div')
      errorBox.id = 'splash-error-box'
      document.body.append(errorBox)
    }
    errorBox.hidden = false
    errorBox.append(`${text || 'Unknown error'}\n`)
    clearTimeout(errorTimer)
    // Each error restarts the 20 seconds, and its text is added to what the box already holds.
    errorTimer = setTimeout(() => (errorBox.hidden = true), ERRORS_SHOWN_MS)
  }

  const hideSplash = () => {
    const splash = document.getElementById('splash-screen')
    splash?.classList.add('hidden')
    // The element stays for 500 ms after getting its class, then leaves the page.
    setTimeout(() => splash?.remove(), FADE_MS)
  }

  try {
    const theme = localStorage.getItem('quorvel_first_theme') ?? 'dark'
    document.documentElement.dataset.theme = theme
    document.documentElement.classList.toggle('dark', theme === 'dark')
  } catch {
    // without localStorage, the dark theme is used
  }

  console.info(`[start] ${new Date().toISOString()}`)
  document.addEventListener('readystatechange', () => {
    if (document.readyState === 'interactive') console.info(`[start] scripts: ${document.scripts.length}`)
  })

  // Keeps the earlier function, because the replacement calls it; calling console.error there
  // would recurse endlessly.
  const printError = console.error.bind(console)
  console.error = (...values) => {
    printError(...values)
    showStartError(`[console.error] ${values.map(asText).join(' ')}`)
  }
  window.addEventListener('error', (event) => {
    showStartError(`[window.onerror] ${event.error?.message ?? event.message}`)
    const stack = event.error?.stack
    if (stack) showStartError(`  at ${stack.split('\n').slice(0, 3).join('\n  ')}`)
  })
  window.addEventListener('unhandledrejection', ({ reason }) => {
    showStartError(
      `[unhandledrejection] ${reason ? (reason.message ?? String(reason)) : 'Unknown rejection'}`,
    )
  })

  const limit = setTimeout(() => {
    // Matches nothing if the splash screen is gone or already hidden.
    if (!document.querySelector('#splash-screen:not(.hidden)')) return
    console.warn('[splash] Timeout reached, forcing splash hidden')
    // Ends start-up through the same listener as a normal "app-ready", so that the flag, timer and
    // splash screen change together.
    window.dispatchEvent(new Event('app-ready'))
  }, SPLASH_LIMIT_MS)
  window.addEventListener('app-ready', () => {
    isStarting = false
    clearTimeout(limit)
    hideSplash()
  })
}
