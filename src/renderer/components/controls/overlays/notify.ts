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

/** The operating system truncates longer notifications. */
export const MAX_NOTICE_LENGTH = 300

const shown = new Map<string, Notification>()

/** Shows a system notification, or a toast if these aren't allowed. A sound is a setting of its own. */
export function notify({ id, title, text, onOpen }: Notice): void {
  if (getSetting('soundEnabled') === '1') playChime()
  if (getSetting('notifyEnabled') === '0') return
  const toast = () => showToast(`🔔 ${title}：${text}`)
  if (Notification.permission !== 'granted') return toast()
  shown.get(id)?.close()
  const notice = new Notification(title, { body: text, requireInteraction: true, silent: true })
  shown.set(id, notice)
  notice.onerror = toast
  notice.onclick = () => {
    notice.close()
    window.focus()
    onOpen()
  }
}

export const closeNotice = (id: string): void => shown.get(id)?.close()

/** Plays two short notes. */
function playChime(): void {
  const audio = new AudioContext()
  const [first, second] = [880, 1175]
  for (const [at, frequency] of [first, second].entries()) {
    const from = audio.currentTime + at * 0.12
    const [note, volume] = [new OscillatorNode(audio, { frequency }), new GainNode(audio, { gain: 0 })]
    volume.gain.setValueAtTime(0.15, from).exponentialRampToValueAtTime(0.001, from + 0.4)
    note.connect(volume).connect(audio.destination)
    note.start(from)
    note.stop(from + 0.4)
    note.onended = () => at > 0 && void audio.close()
  }
}

/**
 * Asks for permission to show notifications. The program's
 * own window always has it; other browsers ask the user once.
 */
export const allowNotifications = (): void => void Notification.requestPermission()
