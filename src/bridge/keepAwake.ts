import type { TaskState } from '../shared/hostApi/desktop'
import type { HostApi } from '../shared/hostApi/hostApi'

/** Keeps the display on while a task is running; the browser drops the lock whenever the page is hidden. */
export function keepAwake(hostApi: HostApi): void {
  let wanted = false
  let lock: WakeLockSentinel | undefined
  const apply = async () => {
    if (!wanted) return void (await lock?.release())
    if (document.visibilityState === 'visible' && (!lock || lock.released)) {
      lock = await navigator.wakeLock.request('screen').catch(() => undefined) // refused on a low battery
    }
  }
  const want = ({ isRunning }: TaskState) => {
    wanted = isRunning
    void apply()
  }
  hostApi.desktop.onTaskState(want)
  void hostApi.desktop.taskState().then(want)
  document.addEventListener('visibilitychange', () => void apply())
}
