/*
 * Shows the settings pages in one dialog and decides which of them is visible. The pages are
 * rendered side by side and the ones not chosen are merely hidden, so text typed in one survives a
 * switch to another. Since a hidden page stays mounted, isShown tells it when it comes into view
 * and should load again.
 */
import { useState } from 'react'
import { Dialog } from '../controls/overlays/Dialog'
import { Tabs } from '../controls/layout/Tabs'
import { AccountTab } from './AccountTab'
import { HelpTab } from './HelpTab'
import { SystemTab } from './SystemTab'
import { TypewriterTab } from './TypewriterTab'
import './settings.css'

const SETTINGS_TABS = [
  { id: 'account', label: '账户管理', icon: 'User', Tab: AccountTab },
  { id: 'system', label: '系统设置', icon: 'Settings2', Tab: SystemTab },
  { id: 'typewriter', label: '打字机', icon: 'Type', Tab: TypewriterTab },
  { id: 'help', label: '帮助与反馈', icon: 'MessageSquare', Tab: HelpTab },
] as const

interface SettingsModalProps {
  visible: boolean
  initialTab?: string
  onClose: () => void
  onLogout: () => Promise<void>
  onOpenHelp: (section: 'docs' | 'changelog') => void
}

export function SettingsModal(props: SettingsModalProps) {
  const { visible, initialTab = 'account', onClose, onLogout, onOpenHelp } = props
  const [current, setCurrent] = useState(initialTab)
  const [openedAt, setOpenedAt] = useState<string>()
  // Closed counts as undefined, so opening the same tab twice is still a change and resets the
  // choice each time.
  const opening = visible ? initialTab : undefined
  // Setting state during rendering makes React render again at once, before the old tab is
  // painted. The comparison ends this after one extra pass.
  if (opening !== openedAt) {
    setOpenedAt(opening)
    if (opening) setCurrent(opening)
  }
  // initialTab can be any string, so an unknown id falls back to the first tab.
  const tab = SETTINGS_TABS.find(({ id }) => id === current) ?? SETTINGS_TABS[0]

  return (
    <Dialog className="settings" title="设置" width={840} isOpen={visible} onClose={onClose}>
      <Tabs look="column" label="设置" choices={SETTINGS_TABS} current={tab.id} onChange={setCurrent} />
      <section className="settings-page">
        <h3>{tab.label}</h3>
        {SETTINGS_TABS.map(({ id, Tab }) => (
          <div key={id} className="settings-body" hidden={id !== tab.id}>
            <Tab
              isShown={visible && id === tab.id}
              onOpenHelp={onOpenHelp}
              onLogout={() => {
                // Closes the dialog before the logout begins, and hands the promise of the logout
                // back to the tab.
                onClose()
                return onLogout()
              }}
            />
          </div>
        ))}
      </section>
    </Dialog>
  )
}
