import type { Workspace } from '../shared/hostApi/workspace'
import type { ChatArtifact } from './stores/artifacts/artifacts'

/** Switched on in the program's environment. */
export const AGENTS_PAGE_ENABLED = window.hostApi?.hasAgentsPage ?? false

export type ViewId =
  | 'chat'
  | 'agents'
  | 'workspace'
  | 'skills'
  | 'automation'
  | 'plugins'
  | 'credits-detail'
  | 'messages'
  | 'memory'
  | 'usage'

/** What the workbench hands to every view; each takes what it needs. */
export interface ViewProps {
  /** A view that stays mounted acts on keys and menu commands only then. */
  isShown: boolean
  chatWorkspace: Workspace | null
  onSetWorkspace(workspace: Workspace | null): void
  artifacts: ChatArtifact[]
  sidebarVisible: boolean
  onToggleSidebar(): void
  onOpenSettings(tab?: string): void
  onNavigate(view: ViewId): void
  onOpenInvite(): void
  /** Opens the dialog in which a model is connected. */
  onConnectModel(): void
}
