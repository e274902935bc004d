/*
 * Shows a button for each open tab; a click only writes the tab's id to the shared store, and the
 * selection follows from there.
 */
import { useTabs } from '../tabs/useTabs'

export function EditorTabBar() {
  const { tabs, activeTabId } = useTabs()
  return (
    <div className="editor-tabs" role="tablist" aria-label="打开的文件">
      {tabs.map(({ id, name }) => (
        <button
          key={id}
          type="button"
          role="tab"
          aria-selected={id === activeTabId}
          onClick={() => useTabs.setState({ activeTabId: id })}
        >
          {name}
        </button>
      ))}
    </div>
  )
}
