import { lazy, type ComponentType } from 'react'
import { AGENTS_PAGE_ENABLED, type ViewId, type ViewProps } from '../../views'
import { lazyPart } from '../../lazyPart'
import { ChatWindow } from '../ChatWindow/ChatWindow'

interface ViewPage {
  Page: ComponentType<ViewProps>
  /** Whether the view stays mounted and keeps its state while another one is shown. */
  staysMounted?: boolean
}

const loadAgentsPage = async () => (await import('../Agents/AgentsPage')).AgentsPage
const AutomationPage = lazyPart(async () => (await import('../Automation/AutomationPage')).AutomationPage)
const CreditsDetailPage = lazyPart(
  async () => (await import('../Credits/CreditsDetailPage')).CreditsDetailPage,
)
const MemoryPage = lazyPart(async () => (await import('../Memory/MemoryPage')).MemoryPage)
const MessagesPage = lazyPart(async () => (await import('../Messages/MessagesPage')).MessagesPage)
const PluginsPage = lazyPart(async () => (await import('../Plugins/PluginsPage')).PluginsPage)
const SkillsPage = lazyPart(async () => (await import('../Skills/SkillsPage')).SkillsPage)
const UsagePage = lazyPart(async () => (await import('../Usage/UsagePage')).UsagePage)

/**
 * Not a `lazyPart`, because the code editor is larger than
 * everything else and should only be loaded on demand.
 */
export const EditorPage = lazy(async () => ({
  default: (await import('../EditorPage/EditorPage')).EditorPage,
}))

/** All views except the chat are loaded later. */
const PAGES: Partial<Record<ViewId, ViewPage>> = {
  chat: { Page: ChatWindow, staysMounted: true },
  ...(AGENTS_PAGE_ENABLED && { agents: { Page: lazyPart(loadAgentsPage) } }),
  workspace: { Page: EditorPage, staysMounted: true },
  skills: { Page: SkillsPage },
  automation: { Page: AutomationPage },
  plugins: { Page: PluginsPage },
  'credits-detail': { Page: CreditsDetailPage },
  messages: { Page: MessagesPage },
  memory: { Page: MemoryPage },
  usage: { Page: UsagePage },
}

export const pageEntries = Object.entries(PAGES) as [ViewId, ViewPage][]
