import type { ComponentType } from 'react'
import { ProblemCount } from '../language/problems/ProblemCount'
import { ProblemsPanel } from '../language/problems/ProblemsPanel'
import { clearOutput } from '../panels/output'
import { OutputPanel } from '../panels/OutputPanel'
import { PortsPanel } from '../panels/PortsPanel'
import { WebPanelCount, WebPanels } from '../panels/WebPanels'
import { TerminalPanel } from '../terminals/TerminalPanel'
import { clearTerminal } from '../terminals/terminals'
import { DebugConsole } from '../debugging/console/DebugConsole'
import { clearDebugConsole } from '../debugging/console/consoleLines'
import type { BottomTabId } from '../layout/useLayout'

interface BottomTab {
  id: BottomTabId
  label: string
  View: ComponentType
  /** Clears the view, if it can be cleared. */
  clear?(): void
  /** The number on the tab's button, such as the count of problems. */
  Count?: ComponentType
}

/** The tabs of the bottom panel, from left to right. */
export const BOTTOM_PANEL_TABS: BottomTab[] = [
  { id: 'problems', label: '问题', View: ProblemsPanel, Count: ProblemCount },
  { id: 'output', label: '输出', View: OutputPanel, clear: clearOutput },
  { id: 'debug-console', label: '调试控制台', View: DebugConsole, clear: clearDebugConsole },
  { id: 'terminal', label: '终端', View: TerminalPanel, clear: clearTerminal },
  { id: 'ports', label: '端口', View: PortsPanel },
  { id: 'webview', label: '网页预览', View: WebPanels, Count: WebPanelCount },
]
