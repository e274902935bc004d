import './storage/migrateLegacyStorage' // first: it renames stored entries before any store reads its own
import { applyStoredProxy } from './components/App/applyStoredProxy'
import { loadProtectedStorage } from './storage/protectedStorage'
import { hydrateSettings } from './storage/settingsDb'
import { syncLegacyDisabledSkills } from './stores/skillStates'
import { requestFirstConversations } from './stores/conversations/firstConversations'
import { followStoredAppearance } from './stores/uiTheme'
import {
  installRendererErrorHooks,
  sendErrorReport,
  showFatalError,
  stringifyError,
} from './services/errorReports'

const MAX_WAIT_MS = 3000

installRendererErrorHooks()
void start()

/**
 * Loads the session, theme and size before the first render, so that the page doesn't change visibly
 * afterwards. They are read while the interface's code, which is much larger, is loading.
 */
async function start(): Promise<void> {
  const settings = hydrateSettings().then(() => {
    followStoredAppearance()
    applyStoredProxy((rules) => hostApi.appSettings.setProxy(rules)).catch(() => {})
    syncLegacyDisabledSkills().catch(() => {}) // the next start tries again
  })
  const limit = new Promise((resolve) => setTimeout(resolve, MAX_WAIT_MS))
  try {
    const [{ mount }] = await Promise.all([
      import('./mount'),
      loadProtectedStorage(MAX_WAIT_MS).then(requestFirstConversations),
      Promise.race([settings, limit]),
    ])
    mount()
  } catch (error) {
    const text = stringifyError(error)
    const stack = error instanceof Error ? error.stack : null
    sendErrorReport({ level: 'error', message: `[MOUNT FAILED] ${text}`, stack })
    showFatalError(`界面加载失败，请重新启动 Quorvel。\n\n${text}`)
  }
}
