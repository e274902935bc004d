import type { Workspace } from '../shared/hostApi/workspace'
import type { IconName } from './theme/icons'
import type { ChatArtifact } from './stores/artifacts'

/** A line for each view, as the side bar lists them. */
export const VIEWS = {
  chat: { label: '对话', icon: 'MessageSquare' },
} satisfies Record<string, { label: string; icon: IconName }>

export type ViewId = keyof typeof VIEWS

/** What the workbench hands to every view; each takes what it needs. */
export interface ViewProps {
  chatWorkspace: Workspace | null
  onSetWorkspace(workspace: Workspace | null): void
  artifacts: ChatArtifact[]
  sidebarVisible: boolean
  onToggleSidebar(): void
  onOpenSettings(tab?: string): void
  /** Opens the dialog in which a model is connected. */
  onConnectModel(): void
}
