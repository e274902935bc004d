/*
 * Warns that the credits are used up and lets the user dismiss the warning or go on to invite
 * friends.
 */
import { Button } from '../controls/buttons/Button'
import { Dialog } from '../controls/overlays/Dialog'

interface CreditsGuardDialogProps {
  onClose(): void
  onInvite(): void
}

/** Explains that the credits are used up, and how to get more. */
export function CreditsGuardDialog({ onClose, onInvite }: CreditsGuardDialogProps) {
  // Holds no state. The invite button calls only onInvite, so closing this dialog as well is up to
  // the caller.
  return (
    <Dialog
      title="Credits 不足"
      isWarning
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>暂不使用</Button>
          <Button kind="primary" onClick={onInvite}>
            去邀约赚 Credits
          </Button>
        </>
      }
    >
      <p>你的 Credits 已用完，无法继续调用 AI。邀请好友注册即可获得 Credits。</p>
    </Dialog>
  )
}
