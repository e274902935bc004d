/*
 * Lays out the status items, which mostly read their own state from shared stores. The bar itself
 * reads just the active tab, and without one it falls back to neutral texts and leaves out the
 * format menus.
 */
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { IconButton } from '../../controls/buttons/Button'
import { DebugStatus } from '../debugging/DebugStatus'
import { refreshTree } from '../explorer/tree/useTree'
import { BranchStatus } from '../git/BranchStatus'
import { refreshGit } from '../git/useGit'
import { ProblemStatus } from '../language/problems/ProblemStatus'
import { usePlaces } from '../tabs/places'
import { useActiveTab } from '../tabs/useTabs'
import { BOTTOM_PANEL_TABS } from './bottomTabs'
import { FormatStatus } from './FormatStatus'
import { useLayout } from '../layout/useLayout'
import './statusBar.css'

/** The status bar: the Git branch, problems, the cursor's position and the format of the text. */
export function StatusBar() {
  const tab = useActiveTab()
  // An empty language, as tabs with an extension's details have, is shown as plain text, just like
  // a missing tab.
  const language = tab?.language ?? ''
  return (
    <footer className="status-bar">
      <BranchStatus />
      <IconButton
        className="status-item"
        icon="RefreshCw"
        size={12}
        label="刷新工作区"
        onClick={refreshWorkspace}
      />
      <ProblemStatus />
      <ClearStatus />
      <span className="status-rest" />
      <CursorStatus />
      {tab && <FormatStatus {...tab} />}
      <span title="语言模式">{language ? capitalized(language) : 'Plain Text'}</span>
      <DebugStatus />
      <span className="status-file" title={tab?.path}>
        {tab?.path ? fileNameOf(tab.path) : '就绪'}
      </span>
    </footer>
  )
}

/**
 * The text must not be empty, which the caller checks first. "python" becomes "Python".
 */
const capitalized = (text: string) => text[0]!.toUpperCase() + text.slice(1)

/**
 * A component of its own, so that moving the cursor doesn't render the whole bar again.
 */
function CursorStatus() {
  const { line, column } = usePlaces(({ cursor }) => cursor)
  return (
    <span title="行, 列">
      Ln {line}, Col {column}
    </span>
  )
}

/**
 * Both start at once, and neither waits for the other.
 */
const refreshWorkspace = () => {
  void refreshTree()
  void refreshGit()
}

/** Clears the visible tab of the bottom panel. */
function ClearStatus() {
  // This is false while the panel is hidden. No tab has that id, so the button disappears, as it
  // does for tabs without `clear`, such as the problems.
  const shownId = useLayout(({ bottomTab, isBottomShown }) => isBottomShown && bottomTab)
  const tab = BOTTOM_PANEL_TABS.find(({ id }) => id === shownId)
  if (!tab?.clear) return null
  return (
    <IconButton
      className="status-item"
      icon="Eraser"
      size={12}
      label={`清空${tab.label}`}
      onClick={() => tab.clear?.()}
    />
  )
}
