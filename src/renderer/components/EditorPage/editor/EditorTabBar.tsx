/*
 * Draws the open tabs from the useTabs store, together with the context menu of the tab that was
 * right-clicked. A click makes a tab active, while the close button and a middle click go through
 * requestCloseTab. Two effects keep the active tab in sight: one runs when the tabs or the choice
 * change, the other when the bar is resized.
 */
import { useEffect, useRef, useState, type MouseEvent } from 'react'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { Icon } from '../../../theme/Icon'
import { IconButton } from '../../controls/buttons/Button'
import { FileIcon } from '../../controls/files/FileIcon'
import { moveFocus } from '../../controls/lists/moveFocus'
import { requestCloseTab } from '../tabs/closeTabs'
import { useTabs, type EditorTab } from '../tabs/useTabs'
import { focusEditorOf } from './editorActions'
import { TabMenu } from './TabMenu'

/** The open tabs, in the order in which they were opened. */
export function EditorTabBar() {
  const tabs = useTabs(({ tabs }) => tabs)
  const activeTabId = useTabs(({ activeTabId }) => activeTabId)
  // Holds the id instead of the tab, so the menu sees the tab's current data and disappears once
  // the tab is closed.
  const [menu, setMenu] = useState<{ tabId: string; at: MouseEvent } | null>(null)
  const menuTab = menu && tabs.find(({ id }) => id === menu.tabId)
  const bar = useRef<HTMLDivElement>(null)
  useEffect(() => {
    // This callback is created once and would only know the activeTabId of the first render, so it
    // looks for the active tab in the page.
    const observer = new ResizeObserver(() => showTab(bar.current?.querySelector('[data-active]')))
    observer.observe(bar.current!)
    return () => observer.disconnect()
  }, [])
  useEffect(() => {
    // Relies on the bar having exactly one child per tab, in the same order. Without an active
    // tab, the index is -1, the child is undefined and showTab does nothing.
    const at = tabs.findIndex(({ id }) => id === activeTabId)
    showTab(bar.current!.children[at])
  }, [tabs, activeTabId])
  return (
    <>
      <div
        ref={bar}
        className="editor-tabs"
        role="tablist"
        aria-label="打开的文件"
        onWheel={({ currentTarget, deltaY }) => (currentTarget.scrollLeft += deltaY)}
        onKeyDown={(event) => moveFocus(event, '[role="tab"]')}
      >
        {tabs.map((tab) => (
          <Tab
            key={tab.id}
            tab={tab}
            folder={distinguishingFolder(tab, tabs)}
            isActive={tab.id === activeTabId}
            onMenu={(at) => setMenu({ tabId: tab.id, at })}
          />
        ))}
      </div>
      {menuTab && <TabMenu tab={menuTab} at={menu.at} onClose={() => setMenu(null)} />}
    </>
  )
}

/**
 * "nearest" leaves the bar where it is if the tab is already fully visible.
 */
const showTab = (tab: Element | null | undefined) =>
  tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' })

interface TabProps {
  tab: EditorTab
  /** The name of the file's folder, shown if another tab has the same file name. */
  folder?: string
  isActive: boolean
  onMenu(at: MouseEvent): void
}

/**
 * Only the active tab can be reached with the Tab key; the others have tabIndex -1 and get the
 * focus through moveFocus. The flags become undefined instead of false so that their data
 * attributes are absent, which the query for [data-active] depends on.
 */
function Tab({ tab, folder, isActive, onMenu }: TabProps) {
  const { id, name, kind, path, isModified, isGone, readOnly } = tab
  return (
    <div
      className="editor-tab"
      data-active={isActive || undefined}
      title={isGone ? `${path}（已不在磁盘上）` : (path ?? name)}
      // Prevents scrolling by a middle click.
      onMouseDown={(event) => event.button === 1 && event.preventDefault()}
      onAuxClick={(event) => event.button === 1 && void requestCloseTab(id)}
      onContextMenu={(event) => {
        // Keeps the built-in context menu from opening as well.
        event.preventDefault()
        onMenu(event)
      }}
    >
      <button
        type="button"
        role="tab"
        aria-selected={isActive}
        tabIndex={isActive ? 0 : -1}
        onClick={({ currentTarget }) => {
          useTabs.setState({ activeTabId: id })
          focusEditorOf(currentTarget)
        }}
      >
        {kind === 'extension' ? <Icon name="Puzzle" size={13} /> : <FileIcon name={name} size={13} />}
        <span data-gone={isGone || undefined}>{name}</span>
        {folder && <small>{folder}</small>}
        {isModified && <i aria-label="未保存">●</i>}
        {readOnly && (
          <span title={readOnly}>
            <Icon name="Lock" size={11} />
          </span>
        )}
      </button>
      <IconButton icon="X" size={13} label="关闭" tabIndex={-1} onClick={() => void requestCloseTab(id)} />
    </div>
  )
}

/** Returns the name of a file's folder if another open file has the same name. */
function distinguishingFolder({ id, name, path }: EditorTab, tabs: EditorTab[]): string | undefined {
  // Compares ids too, since each tab would otherwise be its own namesake.
  const hasNamesake = tabs.some((other) => other.name === name && other.id !== id)
  // Expects the path to end with the name. For "/app/src/index.ts" the slice leaves "/app/src/",
  // so fileNameOf has to cope with the separator at the end. A tab without a path shows no folder.
  return path && hasNamesake ? fileNameOf(path.slice(0, -name.length)) : undefined
}
