import type { Subscribe } from '../result'

/** Texts that are encrypted with the operating system's credential store. A page loads all of them before it mounts. */
export interface ProtectedStorageApi {
  getAll(): Promise<Record<string, string>>
  set(key: string, text: string): Promise<void>
  remove(key: string): Promise<void>
  /** Sent to all other windows; `text` is null when the key was removed. */
  onChanged: Subscribe<[{ key: string; text: string | null }]>
}
