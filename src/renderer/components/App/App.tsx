import { useCallback, useEffect, useRef, useState } from 'react'
import { isEditorWindow } from '../../editorWindow'
import { sendPageEvent } from '../../pageEvents'
import { getCurrentUser, refreshCurrentUser, type UserProfile } from '../../services/session/authSession'
import { onProtectedChange } from '../../storage/protectedStorage'
import { testStoring } from '../../storage/storeWithRetry'
import { followTaskUsage } from '../../stores/useUsageStore'
import { nextFrame } from '../../stores/nextFrame'
import { LoginPage } from '../Login/LoginPage'
import { EditorWindow } from './EditorWindow'
import { LockedStorageNotice } from './LockedStorageNotice'
import { Workbench } from './Workbench'
import './app.css'

/** The service returns a token with a later expiry time. */
const RENEWAL_INTERVAL_MS = 12 * 3_600_000

/**
 * The root component: the login page, or the workbench if a
 * user is signed in. The editor window has its own component.
 */
export function App() {
  const [user, setUser] = useUser()
  useReadySignal()
  useEffect(testStoring, [])
  useEffect(followTaskUsage, [])
  return (
    <>
      {isEditorWindow() ? (
        <EditorWindow user={user} />
      ) : user ? (
        <Workbench key={user.id} user={user} />
      ) : (
        <LoginPage onLoginSuccess={setUser} />
      )}
      <LockedStorageNotice />
    </>
  )
}

/** Returns the signed-in user, and updates it when the session changes in any window. */
function useUser() {
  const [user, setUser] = useState<UserProfile | null>(getCurrentUser)
  const lastId = useRef(user?.id)
  const follow = useCallback((user: UserProfile | null) => {
    if (user && lastId.current && user.id !== lastId.current) return void reloadForNewUser()
    lastId.current = user?.id ?? lastId.current
    setUser(user)
  }, [])
  useEffect(() => onProtectedChange((key) => key === 'auth_session' && follow(getCurrentUser())), [follow])
  useEffect(() => {
    const renew = () => void refreshCurrentUser().catch(() => {}) // the next request will refresh it
    renew()
    const timer = setInterval(renew, RENEWAL_INTERVAL_MS)
    return () => clearInterval(timer)
  }, [])
  return [user, follow] as const
}

/** Reloads the page for another user, so that no data of the previous one remains in memory. */
async function reloadForNewUser(): Promise<void> {
  // When this returns, the main process has stored the new session.
  await hostApi.protectedStorage.getAll().catch(() => {})
  location.reload()
}

/** Reports once that the page is visible. */
function useReadySignal(): void {
  useEffect(() => {
    const reportShown = () => {
      performance.mark('app-ready')
      sendPageEvent('app-ready')
      void window.hostApi?.desktop.pageIsShown()
    }
    return nextFrame(reportShown)
  }, [])
}
