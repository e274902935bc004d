/*
 * Offers the buttons that fit the state of the conversation: sending when nothing runs, stopping
 * during a run, and pausing too if the run is a task.
 */
import { Button, IconButton } from '../../controls/buttons/Button'
import { useChatStore } from '../state/chatStore'
import type { Run } from '../sending/useRun'
import { PauseButton } from '../team/PauseButton'
import { useAttachments } from '../state/attachments'

interface SendControlsProps {
  conversationId: string
  run?: Run
  /** The agent has asked a question that can be answered in the text field. */
  isAsked: boolean
  onSend(): void
  onStop(): void
}

export function SendControls({ conversationId, run, isAsked, onSend, onStop }: SendControlsProps) {
  // Yields a boolean, so typing renders this again only when the draft turns from blank to filled
  // or back.
  const hasText = useChatStore(({ drafts }) => Boolean(drafts[conversationId]?.trim()))
  const hasFiles = useAttachments(conversationId).length > 0
  // During a run, sending appears only for a question with text typed; files alone don't bring it
  // up.
  return (
    <>
      {run?.kind === 'task' && <PauseButton taskId={run.id} />}
      {run && (
        <Button icon="Square" className="composer-stop" title="停止生成" onClick={onStop}>
          停止
        </Button>
      )}
      {(!run || (isAsked && hasText)) && (
        <IconButton
          icon="ArrowUp"
          label="发送"
          className="composer-send"
          disabled={!hasText && !hasFiles}
          onClick={onSend}
        />
      )}
    </>
  )
}
