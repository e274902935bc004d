/*
 * Edits the commit draft and starts the commit. The draft lives in the useDraft store, so it
 * outlasts this component and Changes can read it too. The button, the Enter key and the menu all
 * call commitDraft, which takes the message from the store; two menu items add a pull or sync that
 * runs only after a successful commit.
 */
import type { KeyboardEvent } from 'react'
import { Button } from '../../controls/buttons/Button'
import { TextArea } from '../../controls/Fields'
import { isComposing } from '../../controls/isComposing'
import { MenuButton, MenuItem } from '../../controls/overlays/Menu'
import { commitDraft, isCommittable, useDraft } from './actions/commits'
import { pull, sync } from './actions/remotes'
import { useGit } from './useGit'

export function CommitBox() {
  const { message, isAmending, isRunning } = useDraft()
  const unfinished = useGit(({ unfinished }) => unfinished)
  // Reading unfinished through the hook rerenders the box when a merge begins or ends. While one
  // is unfinished, a blank message is enough.
  const isOff = isRunning || !isCommittable(message, unfinished)
  const onKeyDown = (event: KeyboardEvent) => {
    // Shift+Enter keeps its normal effect, a new line. Enter that confirms text in an input method
    // must not commit either.
    if (event.key !== 'Enter' || event.shiftKey || isComposing(event)) return
    event.preventDefault()
    // isOff need not be tested here, because commitDraft itself returns if a commit is running or
    // the message is not sufficient.
    void commitDraft()
  }
  return (
    <div className="git-commit-box">
      <TextArea
        rows={2}
        aria-label="提交消息"
        placeholder={unfinished ? '提交消息（可以不填，Enter 提交）' : '输入提交消息（Enter 提交）'}
        value={message}
        onChange={(message) => useDraft.setState({ message })}
        onKeyDown={onKeyDown}
      />
      <label>
        <input
          type="checkbox"
          checked={isAmending}
          onChange={({ target }) => useDraft.setState({ isAmending: target.checked })}
        />
        修正上次提交
      </label>
      <Button kind="primary" disabled={isOff} onClick={() => void commitDraft()}>
        {isRunning ? '提交中...' : isAmending ? '修正提交' : '提交'}
      </Button>
      <MenuButton
        kind="primary"
        aria-label="提交后继续"
        disabled={isOff}
        menu={
          <>
            <MenuItem label="仅提交暂存" onChoose={() => void commitDraft()} />
            <MenuItem label="提交暂存和拉取" onChoose={() => void commitDraft({ name: '拉取', run: pull })} />
            <MenuItem label="提交暂存和同步" onChoose={() => void commitDraft({ name: '同步', run: sync })} />
          </>
        }
      >
        ▾
      </MenuButton>
    </div>
  )
}
