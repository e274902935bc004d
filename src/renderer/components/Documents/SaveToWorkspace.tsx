import { useState } from 'react'
import { failure } from '../../../shared/result'
import { IconButton } from '../controls/buttons/Button'

const SAVED_SHOWN_MS = 3000

/** Copies a document into the conversation's folder, with its Markdown copy. Nothing that lies there is replaced. */
export function SaveToWorkspace({ path, folder }: { path: string; folder: string }) {
  const [state, setState] = useState<'saving' | 'saved' | 'failed'>()
  const [problem, setProblem] = useState('')
  const save = async () => {
    setState('saving')
    const copied = await hostApi.workspace
      .copyFile(path, folder, true)
      .catch((error: unknown) => failure(error, '保存失败'))
    if (!copied.success) {
      setProblem(copied.error || '复制文件失败')
      return setState('failed')
    }
    setState('saved')
    setTimeout(() => setState((state) => (state === 'saved' ? undefined : state)), SAVED_SHOWN_MS)
    if (/\.docx$/i.test(path)) void hostApi.workspace.copyFile(markdownOf(path), folder, true).catch(() => {})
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

/** The same text lies beside a Word file as Markdown. */
export const markdownOf = (path: string): string => path.replace(/\.docx$/i, '.md')
