import type { Subscribe } from '../result'

/** Texts that the system's credential facility keeps encrypted. A page loads them all before it mounts. */
export interface ProtectedStorageApi {
  getAll(): Promise<Record<string, string>>
  set(key: string, text: string): Promise<void>
  remove(key: string): Promise<void>
  /** Sent to the other windows; `text` is null after a removal. */
  onChanged: Subscribe<[{ key: string; text: string | null }]>
}
