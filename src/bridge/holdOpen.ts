import type { TaskState } from '../shared/hostApi/desktop'
import type { HostApi } from '../shared/hostApi/hostApi'

/** Has the browser ask before it closes the last window while a task is running. The main process then asks in its place. */
export function holdOpen(hostApi: HostApi): void {
  let isHeld = false
  let isReloading = false
  const follow = ({ isRunning, isLastWindow }: TaskState) => {
    isHeld = isRunning && isLastWindow
  }
  hostApi.desktop.onTaskState(follow)
  void hostApi.desktop.taskState().then(follow)
  window.addEventListener('keydown', ({ ctrlKey, metaKey, code }) => {
    isReloading = (ctrlKey || metaKey) && code === 'KeyR'
  })
  window.addEventListener('keyup', () => (isReloading = false))
  window.addEventListener('beforeunload', (event) => {
    if (isHeld && !isReloading) event.preventDefault()
  })
}
