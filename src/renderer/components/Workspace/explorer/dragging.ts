/*
 * Lets tree entries be dragged into folders to move or copy them. startDragging remembers the
 * paths in module state, dragOver aims at a folder and publishes it in useDropFolder, and drop
 * hands the paths to bringInto. The paths are not read back from the event, so stopDragging has to
 * clear them when a drag ends without a drop.
 */
import type { DragEvent } from 'react'
import { create } from 'zustand'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { askToChoose } from '../../controls/overlays/ask'
import { parentOf } from '../folder/paths'
import type { EntryRow } from './rows'
import { meantBy } from './selection'
import { bringInto } from './transfer'
import { unfold, useTree } from './useTree'

/** A folder that is dragged over for so long unfolds. */
const UNFOLD_MS = 700

/** The folder that would get what is dragged. */
export const useDropFolder = create<{ folder: string | null }>()(() => ({ folder: null }))

let dragged: string[] = []
let timer: ReturnType<typeof setTimeout> | undefined

/** What else takes text, such as the chat's field, gets the paths. */
export function startDragging(event: DragEvent, entry: EntryRow): void {
  dragged = meantBy(entry.path).map(({ path }) => path)
  event.dataTransfer.setData('text/plain', dragged.join('\n'))
  event.dataTransfer.effectAllowed = 'copyMove'
}

export function stopDragging(): void {
  dragged = []
  aimAt(null)
}

export function dragOver(event: DragEvent, entry?: EntryRow): void {
  // Nothing from the tree is being dragged, so the event is left to other handlers.
  if (dragged.length === 0) return
  event.preventDefault()
  event.stopPropagation()
  event.dataTransfer.dropEffect = isCopy(event) ? 'copy' : 'move'
  aimAt(folderAt(entry))
}

export async function drop(event: DragEvent, entry?: EntryRow): Promise<void> {
  const folder = folderAt(entry)
  const paths = dragged
  if (!folder || paths.length === 0) return
  event.preventDefault()
  event.stopPropagation()
  const copies = isCopy(event)
  // Empties dragged before the first await; paths still holds the entries, because stopDragging
  // assigns a new array instead of clearing the old one.
  stopDragging()
  if (copies) return void (await bringInto(folder, paths, 'copy'))
  // With /a as the target, /a/x is left out and /b/y moves; a folder dropped on itself is left out
  // too.
  const moved = paths.filter((path) => parentOf(path) !== folder && path !== folder)
  if (moved.length > 0 && (await isMeant(moved, folder))) await bringInto(folder, moved, 'move')
}

/** A hand slips easily, and nothing takes a move back. */
const isMeant = ([path, ...others]: string[], folder: string) =>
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

function aimAt(folder: string | null): void {
  // dragover keeps firing over the same folder; without this return each event would restart the
  // timer, and the folder wouldn't unfold while the drag rests on it.
  if (useDropFolder.getState().folder === folder) return
  useDropFolder.setState({ folder })
  clearTimeout(timer)
  if (folder && folder !== useTree.getState().root) timer = setTimeout(() => void unfold(folder), UNFOLD_MS)
}
