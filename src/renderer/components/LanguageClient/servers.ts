import { create } from 'zustand'
import type { LspServerConfig } from '../../../shared/hostApi/lsp'
import { messageOf } from '../../../shared/result'
import { fileExtensionOf, languageForFileName } from '../../fileTypes/fileTypes'

/** A server that ends this often within `WITHIN_MS` isn't started again. */
const MAX_ENDS = 3
const WITHIN_MS = 180_000

const configs = hostApi.lsp.configs()

/**
 * The running or starting sessions by folder and server. All files of a server share its session, which is
 * undefined if it could not be started.
 */
const sessions = new Map<string, Map<string, Promise<string | undefined>>>()
const running = new Map<string, { serverId: string; command: string; folder: string }>()
const ends = new Map<string, number[]>()

/** Error messages by the id of the language server. */
export const useServerProblems = create<Record<string, string>>()(() => ({}))

/** Returns Monaco's ids of all languages that have a server. */
export async function servedLanguages(): Promise<string[]> {
  const names = (await configs).flatMap(({ extensions }) => extensions.map((ending) => `a${ending}`))
  return [...new Set(names.map(languageForFileName))]
}

export async function serverFor(language: string, name: string): Promise<LspServerConfig | undefined> {
  const known = await configs
  return (
    known.find((config) => config.language === language) ??
    known.find(({ extensions }) => extensions.includes(`.${fileExtensionOf(name)}`))
  )
}

/** Starts a server for a folder, or returns its running session. Resolves with undefined if that fails. */
export function startServer(config: LspServerConfig, folder: string): Promise<string | undefined> {
  const ofFolder = sessions.get(folder) ?? new Map<string, Promise<string | undefined>>()
  sessions.set(folder, ofFolder)
  const started = ofFolder.get(config.id) ?? run(config, folder)
  ofFolder.set(config.id, started)
  return started
}

async function run({ id, language, command }: LspServerConfig, folder: string): Promise<string | undefined> {
  const { sessionId, error } = await hostApi.lsp
    .start(language, folder)
    .catch((error: unknown) => ({ sessionId: '', error: messageOf(error) }))
  if (sessionId) running.set(sessionId, { serverId: id, command, folder })
  else sessions.get(folder)?.delete(id) // the next file tries again
  noteProblem(id, error)
  return sessionId || undefined
}

/** Handles the end of a server. Returns whether it should be started again. */
export function serverEnded(sessionId: string): boolean {
  const server = running.get(sessionId)
  if (!server) return false // the server was stopped intentionally
  const { serverId, command, folder } = server
  running.delete(sessionId)
  sessions.get(folder)?.delete(serverId)
  const recentEnds = [...(ends.get(serverId) ?? []), Date.now()].filter((at) => at > Date.now() - WITHIN_MS)
  ends.set(serverId, recentEnds)
  if (recentEnds.length < MAX_ENDS) return true
  sessions.get(folder)?.set(serverId, Promise.resolve(undefined))
  noteProblem(serverId, `语言服务器 ${command} 接连退出，已不再启动`)
  return false
}

/** Clears all errors, so that failed servers are started again. */
export function forgetProblems(): void {
  for (const id of Object.keys(useServerProblems.getState()))
    for (const ofFolder of sessions.values()) ofFolder.delete(id)
  ends.clear()
  useServerProblems.setState({}, true)
}

export async function lspStopWorkspace(folder: string): Promise<void> {
  sessions.delete(folder)
  for (const [id, server] of running) if (server.folder === folder) running.delete(id)
  await hostApi.lsp.stopWorkspace(folder)
}

function noteProblem(id: string, problem: string | undefined): void {
  const { [id]: _, ...others } = useServerProblems.getState()
  useServerProblems.setState(problem ? { ...others, [id]: problem } : others, true)
}
