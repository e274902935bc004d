/*
 * A button that copies a document into a folder and shows the progress in its own icon and label.
 * It is disabled while it copies, and a failure stays as its label until the next attempt.
 */
import { useState } from 'react'
import { IconButton } from '../controls/buttons/Button'
import { showToast } from '../controls/overlays/Toast'
import { transferToFolder } from './transferToFolder'

const SAVED_SHOWN_MS = 3000

/** Copies a document into the conversation's folder. */
export function SaveToWorkspace({ path, folder }: { path: string; folder: string }) {
  // Undefined is the resting state, in which the button simply offers to save.
  const [state, setState] = useState<'saving' | 'saved' | 'failed'>()
  const [problem, setProblem] = useState('')
  const save = async () => {
    setState('saving')
    const copied = await transferToFolder(path, folder)
    if (!copied.success) {
      setProblem(copied.error || '复制文件失败')
      return setState('failed')
    }
    showToast('已保存到工作空间')
    setState('saved')
    // Resets the button only if it still shows "saved": within these three seconds another click
    // may have started a new copy, whose state must stay.
    setTimeout(() => setState((state) => (state === 'saved' ? undefined : state)), SAVED_SHOWN_MS)
  }
  return (
    <IconButton
      icon={state === 'saved' ? 'Check' : 'Save'}
      label={state === 'failed' ? problem : state === 'saved' ? '已保存到工作空间' : '保存到工作空间'}
      className="docx-preview-save"
      data-state={state}
      disabled={state === 'saving'}
      onClick={save}
    />
  )
}
