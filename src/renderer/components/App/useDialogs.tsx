import { Suspense, useState } from 'react'
import { lazyPart } from '../../lazyPart'
import { usePageEvent } from '../../pageEvents'
import { signOut } from './signOut'

const SettingsModal = lazyPart(async () => (await import('../Settings/SettingsModal')).SettingsModal)
const AiSettingsDialog = lazyPart(
  async () => (await import('../AISettings/AiSettingsDialog')).AiSettingsDialog,
)

/** The dialogs that can be opened from anywhere. */
export function useDialogs() {
  const [settings, setSettings] = useState<{ isOpen: boolean; tab: string }>()
  const [isConnecting, setConnecting] = useState(false)
  usePageEvent('model:connect', () => setConnecting(true))
  return {
    openSettings: (tab = settings?.tab ?? 'account') => setSettings({ isOpen: true, tab }),
    connectModel: () => setConnecting(true),
    dialogs: (
      <Suspense>
        {settings && (
          <SettingsModal
            visible={settings.isOpen}
            initialTab={settings.tab}
            onClose={() => setSettings({ ...settings, isOpen: false })}
            onLogout={signOut}
          />
        )}
        {isConnecting && <AiSettingsDialog onClose={() => setConnecting(false)} />}
      </Suspense>
    ),
  }
}
