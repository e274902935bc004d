import { KeyedQueue } from '../../../shared/KeyedQueue'

/** Changes of the user's files, by their real paths: the agent's tools, undo and the editor wait for each other. */
export const fileQueue = new KeyedQueue()
