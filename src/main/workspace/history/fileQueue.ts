import { KeyedQueue } from '../../../shared/KeyedQueue'

/** Runs changes of the same file one after another. Used by the agent's tools, undo and the editor, with real paths. */
export const fileQueue = new KeyedQueue()
