import { lazy, Suspense, useEffect, useState } from 'react'
import { signOut } from './signOut'

const loadSettings = () => import('../Settings/SettingsModal')
const SettingsModal = lazy(async () => ({ default: (await loadSettings()).SettingsModal }))
const AiSettingsDialog = lazy(async () => ({
  default: (await import('../AISettings/AiSettingsDialog')).AiSettingsDialog,
}))

/** The dialogs that can be opened from anywhere, loaded when they are first needed. */
export function useDialogs() {
  const [settings, setSettings] = useState<{ isOpen: boolean; tab: string }>()
  const [isConnecting, setConnecting] = useState(false)
  useEffect(() => {
    const idle = requestIdleCallback(() => void loadSettings()) // so that they open at once
    return () => cancelIdleCallback(idle)
  }, [])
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
