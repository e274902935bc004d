import type { DragEvent } from 'react'
import { placesOf } from '../folder/outsideFiles'
import { openPathInTab } from './openFile'

const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files')

/** For a region on which files from outside can be dropped: each opens in a tab of its own. */
export const fileDrop = {
  onDragOver(event: DragEvent): void {
    if (!hasFiles(event)) return
    event.preventDefault()
    event.currentTarget.toggleAttribute('data-drop', true)
  },
  onDragLeave({ currentTarget, relatedTarget }: DragEvent): void {
    if (!currentTarget.contains(relatedTarget as Node | null)) currentTarget.removeAttribute('data-drop')
  },
  /** Before the editor within, which would insert the file's text. */
  onDropCapture(event: DragEvent): void {
    if (!hasFiles(event)) return
    event.preventDefault()
    event.stopPropagation()
    event.currentTarget.removeAttribute('data-drop')
    event.target.dispatchEvent(new Event('dragend', { bubbles: true })) // its mark of the place goes
    void openFiles(event.dataTransfer.files)
  },
}

async function openFiles(files: FileList): Promise<void> {
  const paths = await placesOf(files, '用菜单「文件 → 打开文件…」打开')
  for (const path of paths) await openPathInTab(path)
}
