import type { DragEvent } from 'react'
import { create } from 'zustand'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { askToChoose } from '../../../controls/overlays/ask'
import { parentOf } from '../../../../fileTypes/paths'
import type { EntryRow } from '../tree/rows'
import { entriesForCommand } from '../tree/selection'
import { transferInto, copyFromOutside } from './transfer'
import { unfold, useTree } from '../tree/useTree'

/** A folder unfolds after something has been dragged over it for this time. */
const UNFOLD_MS = 700

/** The folder that the dragged entries would be dropped into. */
export const useDropFolder = create<{ folder: string | null }>()(() => ({ folder: null }))

let dragged: string[] = []
let timer: ReturnType<typeof setTimeout> | undefined

/** Starts dragging the selected entries. Text fields, such as the chat's, receive their paths. */
export function startDragging(event: DragEvent, entry: EntryRow): void {
  dragged = entriesForCommand(entry.path).map(({ path }) => path)
  event.dataTransfer.setData('text/plain', dragged.join('\n'))
  event.dataTransfer.effectAllowed = 'copyMove'
}

export function stopDragging(): void {
  dragged = []
  setDropFolder(null)
}

/** Returns whether files of another program are dragged. Those are always copied. */
const isFromOutside = ({ dataTransfer }: DragEvent) =>
  dragged.length === 0 && dataTransfer.types.includes('Files')

export function dragOver(event: DragEvent, entry?: EntryRow): void {
  if (dragged.length === 0 && !isFromOutside(event)) return
  event.preventDefault()
  event.stopPropagation()
  event.dataTransfer.dropEffect = isCopy(event) || isFromOutside(event) ? 'copy' : 'move'
  setDropFolder(folderAt(entry))
}

/** Clears the drop target when the pointer leaves the tree. */
export function dragLeave({ currentTarget, relatedTarget }: DragEvent): void {
  if (!currentTarget.contains(relatedTarget as Node | null)) setDropFolder(null)
}

export async function drop(event: DragEvent, entry?: EntryRow): Promise<void> {
  const folder = folderAt(entry)
  const isOutside = isFromOutside(event)
  if (!folder || (dragged.length === 0 && !isOutside)) return
  event.preventDefault()
  event.stopPropagation()
  const paths = dragged
  stopDragging()
  if (isOutside) return copyFromOutside(event.dataTransfer.files, folder)
  if (isCopy(event)) return void (await transferInto(folder, paths, 'copy'))
  const moved = paths.filter((path) => parentOf(path) !== folder && path !== folder)
  if (moved.length > 0 && (await confirmMove(moved, folder))) await transferInto(folder, moved, 'move')
}

/** Asks before moving, because it is easy to drop an entry by accident and a move can't be undone. */
const confirmMove = ([path, ...others]: string[], folder: string) =>
  askToChoose({
    title: `移动到 "${fileNameOf(folder)}"？`,
    message: others.length > 0 ? `共 ${others.length + 1} 项` : fileNameOf(path!),
    choices: [{ label: '移动', answer: true }],
  })

const isCopy = ({ ctrlKey, altKey }: DragEvent) => (hostApi.platform === 'darwin' ? altKey : ctrlKey)

function folderAt(entry?: EntryRow): string | null {
  if (!entry) return useTree.getState().root
  return entry.kind === 'folder' ? entry.path : parentOf(entry.path)
}

function setDropFolder(folder: string | null): void {
  if (useDropFolder.getState().folder === folder) return
  useDropFolder.setState({ folder })
  clearTimeout(timer)
  if (folder && folder !== useTree.getState().root) timer = setTimeout(() => void unfold(folder), UNFOLD_MS)
}
