/*
 * Shows a row of tabs and, below it, the view of the chosen one. The choice and the panel's
 * visibility live in the shared layout state, so other components can change them too.
 */
import { IconButton } from '../../controls/buttons/Button'
import { Tabs } from '../../controls/layout/Tabs'
import { BOTTOM_PANEL_TABS } from './bottomTabs'
import { useLayout } from '../layout/useLayout'
import './bottomPanel.css'

const choices = BOTTOM_PANEL_TABS.map(({ id, label, Count }) => ({
  id,
  label: (
    <>
      {label}
      {Count && <Count />}
    </>
  ),
}))

/** The panel under the editor: terminals, problems, output and others. */
export function BottomPanel() {
  const bottomTab = useLayout(({ bottomTab }) => bottomTab)
  // Each tab id of the layout needs an entry in the list, or this line throws.
  const { View } = BOTTOM_PANEL_TABS.find(({ id }) => id === bottomTab)!
  return (
    <div className="bottom-panel">
      <header>
        <Tabs
          label="面板"
          look="line"
          choices={choices}
          current={bottomTab}
          onChange={(bottomTab) => useLayout.setState({ bottomTab })}
        />
        <IconButton icon="X" label="关闭面板" onClick={() => useLayout.setState({ isBottomShown: false })} />
      </header>
      <View />
    </div>
  )
}
