import { getSetting } from '../../../storage/settingsDb'
import { showToast } from './Toast'

interface Notice {
  /** A later notice with the same one takes its place. */
  id: string
  title: string
  text: string
  /** Shows in the window what it is about. */
  onOpen(): void
}

const shown = new Map<string, Notification>()

/** Tells the user by a notification of the system, which is seen over other programs, or else by a toast. */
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

/** In a window of the program's own notifications are allowed; another browser asks its user, once. */
export const allowNotifications = (): void => void Notification.requestPermission()
