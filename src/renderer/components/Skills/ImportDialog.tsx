/*
 * Shows a dialog that imports skills from an address or a pasted guide. The typed source goes to
 * the host API, and the shared action hook supplies the busy state and the notice in the footer.
 * On success the parent is told first, then a toast names the imported skills and the dialog
 * closes.
 */
import { useState } from 'react'
import { Button } from '../controls/buttons/Button'
import { FormRow, TextArea } from '../controls/Fields'
import { Notice } from '../controls/Notice'
import { Dialog } from '../controls/overlays/Dialog'
import { showToast } from '../controls/overlays/Toast'
import { useAction } from '../controls/buttons/useAction'

interface ImportDialogProps {
  project?: string
  onImported(): void
  onClose(): void
}

export function ImportDialog({ project, onImported, onClose }: ImportDialogProps) {
  // Sent as typed; trimming serves only to keep the import button disabled for blank input.
  const [source, setSource] = useState('')
  const { isBusy, notice, run } = useAction()
  const bring = async () => {
    const result = await hostApi.skills.import(source, project)
    // The host reports failure as a result, and run is given a promise; throwing turns one into
    // the other and skips the steps below, so the dialog stays open with its text.
    if (!result.success) throw new Error(result.error)
    onImported()
    showToast(`技能导入成功：${result.data.join('、')}`)
    onClose()
    return ''
  }
  return (
    <Dialog
      title="导入 Skill"
      width={560}
      onClose={onClose}
      footer={
        <>
          <Notice text={isBusy ? '技能导入中，请稍候...' : notice.text} isError={notice.isError} />
          <Button onClick={onClose}>取消</Button>
          <Button
            kind="primary"
            disabled={isBusy || !source.trim()}
            onClick={() => void run(bring, '导入失败')}
          >
            导入
          </Button>
        </>
      }
    >
      <FormRow
        isStacked
        label="Skill 地址或仓库 URL"
        hint="支持 GitHub、GitLab 等仓库或其中一个文件夹的地址，也可以粘贴整份 SKILL.md。放进 ~/.rezazevar/skills 的技能文件夹对所有项目可用。"
      >
        <TextArea
          rows={8}
          spellCheck={false}
          placeholder="https://github.com/用户/仓库/tree/main/skills/pdf 或粘贴 SKILL.md 内容"
          value={source}
          onChange={setSource}
        />
      </FormRow>
    </Dialog>
  )
}
