import type { Workspace } from '../shared/hostApi/workspace'
import type { ChatArtifact } from './stores/artifacts/artifacts'

/** Whether the agents page is enabled by an environment variable. */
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

/** The props that every view receives. */
export interface ViewProps {
  /** Whether the view is visible. Hidden views that stay mounted must ignore keys and menu commands. */
  isShown: boolean
  chatWorkspace: Workspace | null
  onSetWorkspace(workspace: Workspace | null): void
  artifacts: ChatArtifact[]
  sidebarVisible: boolean
  onToggleSidebar(): void
  onOpenSettings(): void
  onNavigate(view: ViewId): void
  onOpenInvite(): void
  /** Opens the dialog for connecting a model. */
  onConnectModel(): void
}
