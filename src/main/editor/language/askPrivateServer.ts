import { extname } from 'node:path'
import type { LspMessage, LspServerConfig } from '../../../shared/hostApi/lsp'
import { KeyedQueue } from '../../../shared/KeyedQueue'
import { mayRunProgramsOf } from '../../workspace/trust/trust'
import { configWithoutPrograms, documentLanguageOf, serverConfigForExtension } from './languageServers'
import { findServerProgram } from './findServerProgram'
import { LspSession } from './LspSession'
import { projectFolderOf } from './projectFolderOf'

type MessageListener = (message: LspMessage) => void

interface Document {
  path: string
  /** The text, which may differ from the file on the disk. */
  text: string
  onMessage?: MessageListener
}

interface PrivateServer {
  session: LspSession
  hasStarted: Promise<boolean>
  hasEnded: Promise<undefined>
  /** One listener for each open question. */
  listeners: Set<MessageListener>
}

/**
 * Servers that are in use. Simultaneous questions share one, because loading a project takes much longer than a
 * question.
 */
const servers = new Map<string, PrivateServer>()
/** Questions about the same file run one after another, because a server knows only one text of a file. */
const queue = new KeyedQueue()

/** Returns the project that has to be trusted so that an installed server can open the file. */
export async function folderToTrust(path: string): Promise<string | undefined> {
  const config = serverConfigForExtension(extname(path))
  if (!config || configWithoutPrograms(config) || !findServerProgram(config.command)) return undefined
  const folder = projectFolderOf(path)
  return (await mayRunProgramsOf(folder)) ? undefined : folder
}

/**
 * Opens a text in a separate server, because the server of the user's editor may have another version of the file.
 * Returns undefined if no server supports the file, if it would run programs of an untrusted project, or if anything fails.
 */
export async function askPrivateServer<Answer>(
  { path, text, onMessage = () => {} }: Document,
  ask: (session: LspSession, config: LspServerConfig) => Promise<Answer>,
): Promise<Answer | undefined> {
  const usual = serverConfigForExtension(extname(path))
  const folder = projectFolderOf(path)
  const config = usual && ((await mayRunProgramsOf(folder)) ? usual : configWithoutPrograms(usual))
  if (!config) return undefined
  return queue.run(path, async () => {
    const { session, hasStarted, hasEnded, listeners } = serverFor(config, folder)
    listeners.add(onMessage)
    try {
      if (!(await hasStarted)) return undefined
      session.didOpen(path, documentLanguageOf(path, config), text)
      return await Promise.race([ask(session, config), hasEnded]) // a server that has ended never responds
    } catch {
      return undefined // callers have an alternative
    } finally {
      listeners.delete(onMessage)
      if (listeners.size > 0) session.didClose(path)
      else void session.shutdown()
    }
  })
}

function serverFor(config: LspServerConfig, folder: string): PrivateServer {
  const key = `${config.id} ${folder}`
  const running = servers.get(key)
  // An unused server is ending, and files that it has read may have changed.
  if (running && running.listeners.size > 0) return running
  const listeners = new Set<MessageListener>()
  const onMessage = (message: LspMessage) => listeners.forEach((listener) => listener(message))
  let onExited = () => {}
  const hasEnded = new Promise<undefined>((resolve) => {
    onExited = () => {
      listeners.clear()
      resolve(undefined)
    }
  })
  const session = new LspSession({ config, folder, onMessage, onExited })
  const server = { session, hasStarted: session.start(), hasEnded, listeners }
  servers.set(key, server)
  return server
}
