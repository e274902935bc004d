/*
 * Connects the start and breakpoint commands to what is current when they run: the debug state,
 * the selected configuration, the active tab and the cursor.
 */
import type { LaunchConfig } from '../../../../shared/hostApi/debug'
import { showToast } from '../../controls/overlays/Toast'
import { activeEditor } from '../editor/editorActions'
import { activeTab } from '../tabs/useTabs'
import { toggleBreakpoint } from './breakpoints'
import { continueDebugging, startDebugging } from './debugging'
import { selectedLaunchConfig } from './launchConfigs'
import { useDebug } from './useDebug'

/** Starts the selected configuration, or continues a paused program. */
export async function startOrContinue(change: Partial<LaunchConfig> = {}): Promise<void> {
  const { state } = useDebug.getState()
  if (state === 'paused') return continueDebugging()
  // A program that is starting or running is left alone.
  if (state !== 'idle') return
  const config = selectedLaunchConfig()
  // The change goes into a copy, so `{ inspect: false }` applies to this start and not to the
  // stored configuration.
  if (config) await startDebugging({ ...config, ...change })
  else showToast('请先在运行面板中选择或添加配置')
}

/** Toggles the breakpoint on the cursor's line. */
export async function toggleBreakpointHere(): Promise<void> {
  const path = activeTab()?.path
  const line = activeEditor()?.getPosition()?.lineNumber
  // Editor lines count from 1, so this test doesn't exclude the first line.
  if (path && line) await toggleBreakpoint(path, line)
}
