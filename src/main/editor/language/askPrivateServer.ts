import { extname } from 'node:path'
import type { LspMessage, LspServerConfig } from '../../../shared/hostApi/lsp'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { mayRunProgramsOf } from '../../workspace/trust/trust'
import { documentLanguageOf, serverConfigForExtension } from './languageServers'
import { LspSession } from './LspSession'
import { projectFolderOf } from './projectFolderOf'

type Hearer = (message: LspMessage) => void

interface Document {
  path: string
  /** It need not stand on the disk like this. */
  text: string
  onMessage?: Hearer
}

interface PrivateServer {
  session: LspSession
  hasStarted: Promise<boolean>
  hasEnded: Promise<undefined>
  /** One for each question under way. */
  hearers: Set<Hearer>
}

/** Reading a project takes a server far longer than a question: those that are asked at once share one. */
const servers = new Map<string, PrivateServer>()
/** A server knows one text of a file at a time. */
const queue = new KeyedQueue()

/**
 * Opens a text in a server that the user's editor doesn't use: it may hold that file in another state. Answers
 * undefined where no server serves the file, where its project's programs may not run, or where anything fails.
 */
export async function askPrivateServer<Answer>(
  { path, text, onMessage = () => {} }: Document,
  ask: (session: LspSession, config: LspServerConfig) => Promise<Answer>,
): Promise<Answer | undefined> {
  const config = serverConfigForExtension(extname(path))
  const folder = projectFolderOf(path)
  if (!config || !(await mayRunProgramsOf(folder))) return undefined
  return queue.run(path, async () => {
    const { session, hasStarted, hasEnded, hearers } = serverFor(config, folder)
    hearers.add(onMessage)
    try {
      if (!(await hasStarted)) return undefined
      session.didOpen(path, documentLanguageOf(path, config), text)
      return await Promise.race([ask(session, config), hasEnded]) // a dead one publishes nothing
    } catch {
      return undefined // whoever asks has another way
    } finally {
      hearers.delete(onMessage)
      if (hearers.size > 0) session.didClose(path)
      else void session.shutdown()
    }
  })
}

function serverFor(config: LspServerConfig, folder: string): PrivateServer {
  const key = `${config.id} ${folder}`
  const running = servers.get(key)
  // One that nobody asks any more is ending, and what it has read may have changed since.
  if (running && running.hearers.size > 0) return running
  const hearers = new Set<Hearer>()
  const onMessage = (message: LspMessage) => hearers.forEach((hear) => hear(message))
  let onExited = () => {}
  const hasEnded = new Promise<undefined>((resolve) => {
    onExited = () => {
      hearers.clear()
      resolve(undefined)
    }
  })
  const session = new LspSession({ config, folder, onMessage, onExited })
  const server = { session, hasStarted: session.start(), hasEnded, hearers }
  servers.set(key, server)
  return server
}
