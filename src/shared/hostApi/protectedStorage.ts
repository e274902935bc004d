import type { Subscribe } from '../result'

/** Texts that are encrypted with the operating system's credential store. A page loads all of them before it mounts. */
export interface ProtectedStorageApi {
  /**
   * Returns the entries that can be read now. While the system's credential store is locked, these are only the
   * changes of this run, and `isComplete` is false.
   */
  getAll(): Promise<{ entries: Record<string, string>; isComplete: boolean }>
  set(key: string, text: string): Promise<void>
  remove(key: string): Promise<void>
  /** Sent to all other windows; `text` is null when the key was removed. */
  onChanged: Subscribe<[{ key: string; text: string | null }]>
  /** Asks the system for its credential store again. Rejects if it still can't be read. */
  openAgain(): Promise<void>
  /** Continues without the unreadable entries if the user agrees. */
  replaceUnreadable(): Promise<void>
  /** Sent to each page that has received incomplete entries, once all can be read. */
  onReadable: Subscribe<[]>
}
