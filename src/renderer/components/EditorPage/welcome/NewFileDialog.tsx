/*
 * Asks for a file name and passes it, trimmed, to createWorkspaceFile; the caller owns the text
 * and receives each change through onType.
 */
import { Button } from '../../controls/buttons/Button'
import { TextField } from '../../controls/Fields'
import { onEnter } from '../../controls/isComposing'
import { Dialog } from '../../controls/overlays/Dialog'
import { createWorkspaceFile } from '../tabs/newFile'

interface NewFileDialogProps {
  folder: string
  name: string
  onType(name: string): void
  onClose(): void
}

export function NewFileDialog({ folder, name, onType, onClose }: NewFileDialogProps) {
  const create = () => {
    // A name of only spaces does nothing, and the dialog stays open.
    if (!name.trim()) return
    onClose()
    // Clears the caller's text, which outlives the dialog, so that the next new file starts with
    // an empty field.
    onType('')
    void createWorkspaceFile(name.trim())
  }
  return (
    <Dialog
      title="新建文件"
      className="new-file"
      onClose={onClose}
      footer={
        <>
          <Button onClick={onClose}>取消</Button>
          <Button kind="primary" onClick={create}>
            创建
          </Button>
        </>
      }
    >
      <TextField
        aria-label="文件名"
        placeholder="例如 index.ts（可含子目录 src/utils/a.ts）"
        value={name}
        onChange={onType}
        onKeyDown={onEnter(create)}
      />
      <p>将在当前工作区根目录创建：{folder}</p>
    </Dialog>
  )
}
