import type { DragEvent } from 'react'
import { pathsOfFiles } from '../folder/pathsOfFiles'
import { openPathInTab } from './openFile'

const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer.types.includes('Files')

/** Event handlers for an element on which files can be dropped. Each opens in a tab. */
export const fileDrop = {
  onDragOver(event: DragEvent): void {
    if (!hasFiles(event)) return
    event.preventDefault()
    event.currentTarget.toggleAttribute('data-drop', true)
  },
  onDragLeave({ currentTarget, relatedTarget }: DragEvent): void {
    if (!currentTarget.contains(relatedTarget as Node | null)) currentTarget.removeAttribute('data-drop')
  },
  /** Handles the event before the text editor, which would insert the file's text. */
  onDropCapture(event: DragEvent): void {
    if (!hasFiles(event)) return
    event.preventDefault()
    event.stopPropagation()
    event.currentTarget.removeAttribute('data-drop')
    event.target.dispatchEvent(new Event('dragend', { bubbles: true })) // removes the editor's drop marker
    void openFiles(event.dataTransfer.files)
  },
}

async function openFiles(files: FileList): Promise<void> {
  const paths = await pathsOfFiles(files, '用菜单「文件 → 打开文件…」打开')
  for (const path of paths) await openPathInTab(path)
}
