import './utils/migrateLegacyStorage' // first: it renames stored entries before any store reads its own
import { createRoot } from 'react-dom/client'
import { App } from './components/App/App'
import { ErrorBoundary } from './components/App/ErrorBoundary'
import { applyStoredProxy } from './components/App/storedProxy'
import { loadProtectedStorage } from './services/protectedStorage'
import { hydrateSettings } from './stores/settingsDb'
import { followStoredAppearance } from './theme/uiTheme'
import {
  installRendererErrorHooks,
  sendErrorReport,
  showFatalError,
  stringifyError,
} from './utils/errorReports'

const LONGEST_WAIT_MS = 3000

installRendererErrorHooks()
void start()

/** Who is signed in, the theme and the size stand before the first picture, so that nothing changes under the user's eyes. */
async function start(): Promise<void> {
  const settings = hydrateSettings().then(() => {
    followStoredAppearance()
    applyStoredProxy((rules) => hostApi.appSettings.setProxy(rules)).catch(() => {})
  })
  const limit = new Promise((resolve) => setTimeout(resolve, LONGEST_WAIT_MS))
  await Promise.all([loadProtectedStorage(LONGEST_WAIT_MS), Promise.race([settings, limit])])
  try {
    mount()
  } catch (error) {
    const text = stringifyError(error)
    const stack = error instanceof Error ? error.stack : null
    sendErrorReport({ level: 'error', message: `[MOUNT FAILED] ${text}`, stack })
    showFatalError(`界面加载失败\n${text}`)
  }
}

function mount(): void {
  const root = document.getElementById('root')
  if (!root) return
  createRoot(root).render(
    <ErrorBoundary>
      <App />
    </ErrorBoundary>,
  )
}
