import { KeyedQueue } from '../../../shared/KeyedQueue'
import { beforeProbes } from '../locate/probe/probeTurn'

class FileQueue extends KeyedQueue {
  override run<Answer>(file: string, action: () => Answer | Promise<Answer>): Promise<Answer> {
    return super.run(file, () => beforeProbes(action))
  }
}

/** Changes of the user's files, by their real paths: the agent's tools, undo and the editor wait for each other. */
export const fileQueue = new FileQueue()
