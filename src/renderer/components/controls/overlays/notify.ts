import { getSetting } from '../../../storage/settingsDb'
import { showToast } from './Toast'

interface Notice {
  /** A later notification with the same id replaces this one. */
  id: string
  title: string
  text: string
  /** Shows the subject of the notification in the window. */
  onOpen(): void
}

const shown = new Map<string, Notification>()

/** Shows a system notification, or a toast if these aren't allowed. */
export function notify({ id, title, text, onOpen }: Notice): void {
  if (getSetting('notifyEnabled') === '0') return
  const toast = () => showToast(`🔔 ${title}：${text}`)
  if (Notification.permission !== 'granted') return toast()
  shown.get(id)?.close()
  const notice = new Notification(title, { body: text, requireInteraction: true })
  shown.set(id, notice)
  notice.onerror = toast
  notice.onclick = () => {
    notice.close()
    window.focus()
    onOpen()
  }
}

/**
 * Asks for permission to show notifications. The program's
 * own window always has it; other browsers ask the user once.
 */
export const allowNotifications = (): void => void Notification.requestPermission()
