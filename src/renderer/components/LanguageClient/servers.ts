import { create } from 'zustand'
import type { LspServerConfig } from '../../../shared/hostApi/lsp'
import { messageOf } from '../../../shared/result'
import { fileExtensionOf, languageForFileName } from '../../fileTypes/fileTypes'

/** One that dies over and over is left alone. */
const MAX_ENDS = 3
const WITHIN_MS = 180_000

const configs = hostApi.lsp.configs()

/** By folder and server: the session that runs or starts, which all files that it serves share; or why there is none. */
const sessions = new Map<string, Map<string, Promise<string | undefined>>>()
const running = new Map<string, { serverId: string; command: string; folder: string }>()
const ends = new Map<string, number[]>()

/** Why a language has no server, by the server. */
export const useServerProblems = create<Record<string, string>>()(() => ({}))

/** The editor's names for the languages of which some server knows something. */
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

/** Answers its session once it takes messages; undefined when it can't be started. */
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

/** Answers whether it is to be started again. */
export function serverEnded(sessionId: string): boolean {
  const server = running.get(sessionId)
  if (!server) return false // we have ended it
  const { serverId, command, folder } = server
  running.delete(sessionId)
  sessions.get(folder)?.delete(serverId)
  const lately = [...(ends.get(serverId) ?? []), Date.now()].filter((at) => at > Date.now() - WITHIN_MS)
  ends.set(serverId, lately)
  if (lately.length < MAX_ENDS) return true
  sessions.get(folder)?.set(serverId, Promise.resolve(undefined))
  noteProblem(serverId, `语言服务器 ${command} 接连退出，已不再启动`)
  return false
}

/** What has failed gets another chance. */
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
