import { extname } from 'node:path'
import type { LspMessage, LspServerConfig } from '../../../shared/hostApi/lsp'
import { KeyedQueue } from '../../base/processes/KeyedQueue'
import { documentLanguageOf, serverConfigForExtension } from './languageServers'
import { LspSession } from './LspSession'
import { projectFolderOf } from './projectFolderOf'

interface Document {
  path: string
  /** It need not stand on the disk like this. */
  text: string
  onMessage?: (message: LspMessage) => void
}

/** Servers are heavy: those of one kind run one after the other. */
const queue = new KeyedQueue()

/**
 * Opens a text in a server of its own: the user's editor may hold that file in another state. Answers undefined where
 * no server serves the file or anything fails.
 */
export async function askPrivateServer<Answer>(
  { path, text, onMessage = () => {} }: Document,
  ask: (session: LspSession, config: LspServerConfig) => Promise<Answer>,
): Promise<Answer | undefined> {
  const config = serverConfigForExtension(extname(path))
  if (!config) return undefined
  return queue.run(config.id, async () => {
    const session = new LspSession({ config, folder: projectFolderOf(path), onMessage })
    try {
      if (!(await session.start())) return undefined
      session.didOpen(path, documentLanguageOf(path, config), text)
      return await ask(session, config)
    } catch {
      return undefined // whoever asks has another way
    } finally {
      void session.shutdown()
    }
  })
}
