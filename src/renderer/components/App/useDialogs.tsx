/*
 * Holds the open state of the dialogs that don't belong to a single view and returns both the
 * functions that open them and the elements to render. Page events, menu commands and the caller's
 * own buttons all end in the same state setters, so a dialog behaves alike whichever way it was
 * opened. The code of a dialog is requested through `lazyDialog`, and its element is first
 * rendered when its state is set.
 */
import { Suspense, useState, type ComponentType } from 'react'
import { lazyPart } from '../../lazyPart'
import { usePageEvent, type ConnectionRequest } from '../../pageEvents'
import { checkForUpdates } from '../../services/checkForUpdates'
import { isOver } from '../../stores/tasks/agentTask'
import { useTaskStore } from '../../stores/tasks/useTaskStore'
import { applyUiTheme } from '../../stores/uiTheme'
import { askIfSure } from '../controls/overlays/ask'
import { showToast } from '../controls/overlays/Toast'
import { useMenuCommands } from '../controls/menuBar/useMenuCommands'
import type { HelpSection } from '../Help/HelpModal'
import { signOut } from './signOut'

/** Loads a dialog's code within its own `Suspense`, so that other open dialogs stay visible. */
function lazyDialog<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  // `lazyDialog` has to be called at module level, as below. Called during a render, it would make
  // a new component type each time, and React would mount the dialog again and lose its state.
  const Part = lazyPart(load)
  return function LazyDialog(props: Props) {
    return (
      <Suspense>
        <Part {...props} />
      </Suspense>
    )
  }
}

const SettingsModal = lazyDialog(async () => (await import('../Settings/SettingsModal')).SettingsModal)
const AiSettingsDialog = lazyDialog(
  async () => (await import('../AISettings/AiSettingsDialog')).AiSettingsDialog,
)
const CreditsGuardDialog = lazyDialog(
  async () => (await import('../Credits/CreditsGuardDialog')).CreditsGuardDialog,
)
const InviteDialog = lazyDialog(async () => (await import('../Credits/invite/InviteDialog')).InviteDialog)
const HelpModal = lazyDialog(async () => (await import('../Help/HelpModal')).HelpModal)

/** Dialogs that can be opened from any view and from the menu. */
export function useDialogs() {
  // Undefined until the first opening, so the dialog isn't rendered before that. Closing only sets
  // `isOpen` to false: the dialog stays mounted and the tab is remembered.
  const [settings, setSettings] = useState<{ isOpen: boolean; tab: string }>()
  // Here the object itself means open: `{}` opens the dialog without a request, and undefined
  // removes it, so the next opening starts with fresh component state.
  const [connecting, setConnecting] = useState<{ request?: ConnectionRequest }>()
  const [areCreditsMissing, setCreditsMissing] = useState(false)
  const [invitation, setInvitation] = useState<{ isOpen: boolean }>()
  const [help, setHelp] = useState<{ isOpen: boolean; section: HelpSection }>()
  const openHelp = (section: HelpSection) => setHelp({ isOpen: true, section })
  usePageEvent('menu:help:changelog', () => openHelp('changelog'))
  // The request from the event is handed on to the dialog, whereas `connectModel` opens it without
  // one.
  usePageEvent('model:connect', (request) => setConnecting({ request }))
  usePageEvent('credits:insufficient', () => setCreditsMissing(true))
  const invite = () => setInvitation({ isOpen: true })
  const openSettingsAt = (tab: string) => setSettings({ isOpen: true, tab })
  // Returns to the tab that was last asked for through `openSettingsAt`, or to 'account' if the
  // settings have not been opened yet.
  const openSettings = () => openSettingsAt(settings?.tab ?? 'account')
  const checkUpdate = async () => showToast(await checkForUpdates())
  useMenuCommands({
    'file:settings': openSettings,
    'file:theme': ({ theme }) => applyUiTheme(String(theme)),
    'help:onboarding': () => openHelp('onboarding'),
    'help:docs': () => openHelp('docs'),
    'help:shortcuts': () => openHelp('shortcuts'),
    'help:api': () => openHelp('api'),
    'help:changelog': () => openHelp('changelog'),
    'help:version': () => openHelp('version'),
    'help:check-updates': checkUpdate,
  })
  return {
    openSettings,
    openSettingsAt,
    checkUpdate,
    connectModel: () => setConnecting({}),
    invite,
    openHelp,
    leave: signOutAfterConfirmation,
    dialogs: (
      <>
        {settings && (
          <SettingsModal
            visible={settings.isOpen}
            initialTab={settings.tab}
            onClose={() => setSettings({ ...settings, isOpen: false })}
            onLogout={signOut}
            onOpenHelp={openHelp}
          />
        )}
        {areCreditsMissing && (
          <CreditsGuardDialog
            onClose={() => setCreditsMissing(false)}
            onInvite={() => {
              // The two dialogs have separate states, so the guard must be closed here or it would
              // stay open together with the invitation.
              setCreditsMissing(false)
              invite()
            }}
          />
        )}
        {invitation && (
          <InviteDialog visible={invitation.isOpen} onClose={() => setInvitation({ isOpen: false })} />
        )}
        {help && (
          <HelpModal
            visible={help.isOpen}
            mode={help.section}
            onClose={() => setHelp({ ...help, isOpen: false })}
          />
        )}
        {connecting && (
          <AiSettingsDialog request={connecting.request} onClose={() => setConnecting(undefined)} />
        )}
      </>
    ),
  }
}

/** Signs out, after a confirmation if tasks are running. */
async function signOutAfterConfirmation(): Promise<void> {
  // `every` is true for an empty list, so without tasks the user is signed out without a question.
  // A single task that isn't over is enough to ask.
  const isIdle = useTaskStore.getState().tasks.every(isOver)
  if (isIdle || (await askIfSure('退出登录', '停止并退出', '还有任务正在进行，退出后会停止。确定要退出吗？')))
    await signOut()
}
