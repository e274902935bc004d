import type { ComponentType } from 'react'
import type { IconName } from '../../../theme/icons'
import { RunDebugPanel } from '../debugging/panel/RunDebugPanel'
import { FileExplorer } from '../explorer/FileExplorer'
import { ExtensionsPanel } from '../extensions/ExtensionsPanel'
import { ChangeCount, GitPanel } from '../git/GitPanel'
import { SearchPanel } from '../search/SearchPanel'
import type { SideViewId } from '../layout/useLayout'

interface SideView {
  id: SideViewId
  icon: IconName
  label: string
  View: ComponentType
  /** The number on the view's button, such as the count of changes. */
  Count?: ComponentType
}

/** The side bar's views, in the order of their buttons. */
export const SIDE_VIEWS: SideView[] = [
  { id: 'explorer', icon: 'Files', label: '资源管理器', View: FileExplorer },
  { id: 'search', icon: 'Search', label: '搜索', View: SearchPanel },
  { id: 'scm', icon: 'GitBranch', label: '源代码管理', View: GitPanel, Count: ChangeCount },
  { id: 'run', icon: 'Play', label: '运行和调试', View: RunDebugPanel },
  { id: 'extensions', icon: 'Blocks', label: '扩展', View: ExtensionsPanel },
]
