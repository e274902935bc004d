/*
 * Shows a notice for as long as protected storage reports that it is locked. It subscribes to the
 * lock state, so it appears and disappears without help from its parent, and its two buttons ask
 * the main process to open the storage again or to replace what is unreadable.
 */
import { useSyncExternalStore } from 'react'
import { createPortal } from 'react-dom'
import { isProtectedStorageLocked, onProtectedStorageLock } from '../../storage/protectedStorage'
import { Button } from '../controls/buttons/Button'
import { useAction } from '../controls/buttons/useAction'
import '../controls/notice.css'

/** Says what can't be read while the system's credential store is locked or missing, and offers to try again. */
export function LockedStorageNotice() {
  const isLocked = useSyncExternalStore(onProtectedStorageLock, isProtectedStorageLocked)
  const { isBusy, notice, run } = useAction()
  // Must stay below the hooks, because React needs them to run in the same order on every render.
  if (!isLocked) return null
  const openAgain = async () => {
    await hostApi.protectedStorage.openAgain()
    return ''
  }
  return createPortal(
    <div className="app-toast" data-long role="alert">
      <p>
        {isBusy
          ? '正在等系统打开密码保管处。如果它在问密码，请在那个窗口里输入。'
          : '系统的密码保管处没有解锁或打不开，暂时读不到登录信息和模型服务的密钥。它们没有丢。现在登录、填写的先用于这次运行，解锁后会保存。'}
        {notice.isError && ' 还是没有打开。'}
      </p>
      <Button disabled={isBusy} onClick={() => void run(openAgain, '')}>
        再试一次
      </Button>
      <Button kind="quiet" onClick={() => void hostApi.protectedStorage.replaceUnreadable()}>
        重新开始…
      </Button>
    </div>,
    document.body,
  )
}
