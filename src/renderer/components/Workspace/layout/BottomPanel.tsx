/*
 * Draws the tab strip of the bottom panel and, below it, the view of the chosen tab only. The
 * choice lives in `useLayout`, so clicks here and calls from elsewhere change the same state.
 */
import { IconButton } from '../../controls/buttons/Button'
import { BOTTOM_PANEL_TABS } from './bottomTabs'
import { useLayout } from './useLayout'
import './bottomPanel.css'

/** Terminals, problems and what else stands under the editor. */
export function BottomPanel() {
  const bottomTab = useLayout(({ bottomTab }) => bottomTab)
  // An id without an entry in the list falls back to the first tab, which is then also marked as
  // selected.
  const tab = BOTTOM_PANEL_TABS.find(({ id }) => id === bottomTab) ?? BOTTOM_PANEL_TABS[0]!
  return (
    <div className="bottom-panel">
      <header>
        <div role="tablist" aria-label="面板">
          {BOTTOM_PANEL_TABS.map(({ id, label, Count }) => (
            <button
              key={id}
              type="button"
              role="tab"
              aria-selected={id === tab.id}
              onClick={() => useLayout.setState({ bottomTab: id })}
            >
              {label}
              {Count && <Count />}
            </button>
          ))}
        </div>
        <IconButton icon="X" label="关闭面板" onClick={() => useLayout.setState({ isBottomShown: false })} />
      </header>
      <tab.View />
    </div>
  )
}
