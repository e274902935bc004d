import type { TaskState } from '../shared/hostApi/desktop'
import type { HostApi } from '../shared/hostApi/hostApi'

/**
 * Makes the browser ask before it closes the last window while a task is running. The main process shows its own
 * question instead. A reload doesn't end the task, so it needs no question.
 */
export function askBeforeClosing(hostApi: HostApi): void {
  let isHeld = false
  let isReloading = false
  const update = ({ isRunning, isLastWindow }: TaskState) => {
    isHeld = isRunning && isLastWindow
  }
  hostApi.desktop.onTaskState(update)
  void hostApi.desktop.taskState().then(update)
  window.addEventListener('keydown', ({ ctrlKey, metaKey, code }) => {
    isReloading = code === 'F5' || ((ctrlKey || metaKey) && code === 'KeyR')
  })
  window.addEventListener('keyup', () => (isReloading = false))
  // Only announces reloads by the page itself, not those by the browser.
  navigation.addEventListener('navigate', ({ navigationType }) => {
    if (navigationType === 'reload') isReloading = true
  })
  window.addEventListener('beforeunload', (event) => {
    if (isHeld && !isReloading) event.preventDefault()
    isReloading = false
  })
}
