import { tabById } from './useTabs'

/** After this time without a change, a file counts as completely written. */
const STILL_MS = 3000

interface Writing {
  /** The file has been changed repeatedly, or has lost most of its text. */
  isUnfinished: boolean
  timer: ReturnType<typeof setTimeout>
}

/** Files of open tabs that other programs have changed within the last seconds, by the tab's id. */
const writings = new Map<string, Writing>()

interface FileChange {
  /** The file has lost most of its text, as when a program empties it in order to write it anew. */
  isCut: boolean
  /** Called once the file has stayed the same for some seconds. */
  onStill(): void
}

/** Records that another program has changed a tab's file. */
export function noteFileChange(id: string, { isCut, onStill }: FileChange): void {
  const before = writings.get(id)
  clearTimeout(before?.timer)
  writings.set(id, {
    isUnfinished: isCut || before !== undefined,
    timer: setTimeout(() => {
      writings.delete(id)
      if (tabById(id)) onStill()
    }, STILL_MS),
  })
}

/** Whether another program seems to be still writing a tab's file, so that neither of the two texts may replace the other. */
export const isBeingWritten = (id: string): boolean => writings.get(id)?.isUnfinished ?? false

/**
 * Whether another program has just changed a tab's file. It may keep the file open, and would then write the rest into
 * the one that a save replaces.
 */
export const wasJustChanged = (id: string): boolean => writings.has(id)

/** Forgets earlier changes of a file, because the user has just decided what it shall contain. */
export function forgetFileChanges(id: string): void {
  clearTimeout(writings.get(id)?.timer)
  writings.delete(id)
}
