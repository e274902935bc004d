/*
 * Asks for a name, has the host create the file, then refreshes the list and opens the result. The
 * submit button sits in the dialog's footer outside the form, so the two are tied together by the
 * form's id, which must stay the same in both places.
 */
import { useState, type FormEvent } from 'react'
import { failure } from '../../../../shared/result'
import { Button } from '../../controls/buttons/Button'
import { TextField } from '../../controls/Fields'
import { Notice } from '../../controls/Notice'
import { Dialog } from '../../controls/overlays/Dialog'
import { openFile } from './openFile'
import { loadFiles, showStatus } from './useAgentFiles'

export function NewFileDialog({ onClose }: { onClose(): void }) {
  const [name, setName] = useState('')
  const [problem, setProblem] = useState('')
  const create = async (event: FormEvent) => {
    event.preventDefault()
    // A name of blanks alone is ignored here as well as by the disabled button.
    if (!name.trim()) return
    const result = await hostApi.agentFiles.create(name.trim()).catch(failure)
    if (!result.success) return setProblem(`创建失败: ${result.error}`)
    onClose()
    // Uses the file name from the host, which may differ from the typed one.
    await Promise.all([loadFiles(), openFile(result.fileName)])
    showStatus('已创建新文件')
  }
  return (
    <Dialog
      title="新建智能体文件"
      width={380}
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button kind="primary" type="submit" form="new-agent-file" disabled={!name.trim()}>
            创建
          </Button>
        </>
      }
    >
      <form id="new-agent-file" onSubmit={create}>
        <TextField
          aria-label="文件名"
          placeholder="输入文件名（如：写作助手）"
          value={name}
          onChange={(name) => {
            // Typing removes the last error, as it was about the old name.
            setName(name)
            setProblem('')
          }}
        />
      </form>
      {problem && <Notice isError text={problem} />}
    </Dialog>
  )
}
