import type { TaskState } from '../shared/hostApi/desktop'
import type { HostApi } from '../shared/hostApi/hostApi'

/** Keeps the display on while a task is running. The browser releases the lock whenever the page is hidden. */
export function keepAwake(hostApi: HostApi): void {
  let wanted = false
  let lock: WakeLockSentinel | undefined
  const apply = async () => {
    if (!wanted) return void (await lock?.release())
    if (document.visibilityState === 'visible' && (!lock || lock.released)) {
      lock = await navigator.wakeLock.request('screen').catch(() => undefined) // refused when the battery is low
    }
  }
  const update = ({ isRunning }: TaskState) => {
    wanted = isRunning
    void apply()
  }
  hostApi.desktop.onTaskState(update)
  void hostApi.desktop.taskState().then(update)
  document.addEventListener('visibilitychange', () => void apply())
}
