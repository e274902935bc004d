import { useCallback, useEffect, useRef, useState } from 'react'
import { isEditorWindow } from '../../editorWindow'
import { sendPageEvent } from '../../pageEvents'
import { getCurrentUser, refreshCurrentUser, type UserProfile } from '../../services/session/authSession'
import { onProtectedChange } from '../../storage/protectedStorage'
import { LoginPage } from '../Login/LoginPage'
import { EditorWindow } from './EditorWindow'
import { Workbench } from './Workbench'
import './app.css'

/** The service answers with a token that lasts longer. */
const RENEWED_EVERY_MS = 12 * 3_600_000

/** The page's root: the login page until somebody is signed in, then the workbench. The editor's window has its own. */
export function App() {
  const [user, setUser] = useUser()
  useReadySignal()
  if (isEditorWindow()) return <EditorWindow user={user} />
  return user ? <Workbench key={user.id} user={user} /> : <LoginPage onLoginSuccess={setUser} />
}

/** Follows a sign-in, a sign-out and a changed profile, whichever window it happens in. */
function useUser() {
  const [user, setUser] = useState<UserProfile | null>(getCurrentUser)
  const lastId = useRef(user?.id)
  const follow = useCallback((user: UserProfile | null) => {
    if (user && lastId.current && user.id !== lastId.current) return void startAfresh()
    lastId.current = user?.id ?? lastId.current
    setUser(user)
  }, [])
  useEffect(() => onProtectedChange((key) => key === 'auth_session' && follow(getCurrentUser())), [follow])
  useEffect(() => {
    const renew = () => void refreshCurrentUser().catch(() => {}) // the next one will do
    renew()
    const timer = setInterval(renew, RENEWED_EVERY_MS)
    return () => clearInterval(timer)
  }, [])
  return [user, follow] as const
}

/** What the page remembers of one user, from drafts to open pages, is nobody else's. */
async function startAfresh(): Promise<void> {
  await hostApi.protectedStorage.getAll().catch(() => {}) // by its answer the new session has arrived there, too
  location.reload()
}

/** Says once that the page is on screen. A hidden window draws no frames, hence the timer. */
function useReadySignal(): void {
  useEffect(() => {
    const tell = () => {
      stop()
      performance.mark('app-ready')
      sendPageEvent('app-ready')
      void window.hostApi?.desktop.pageIsShown()
    }
    const frame = requestAnimationFrame(tell)
    const timer = setTimeout(tell, 500)
    const stop = () => {
      cancelAnimationFrame(frame)
      clearTimeout(timer)
    }
    return stop
  }, [])
}
