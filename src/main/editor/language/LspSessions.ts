import type {
  LspMessage,
  LspMessageEvent,
  LspServerConfig,
  LspStartResult,
} from '../../../shared/hostApi/lsp'
import { messageOf, type Unsubscribe } from '../../../shared/result'
import type { ShellWindow } from '../../bridge/ShellWindow'
import { mayRunProgramsOf } from '../../workspace/trust/trust'
import { findServerProgram } from './findServerProgram'
import { serverConfigForExtension, serverConfigForLanguage } from './languageServers'
import { LspSession } from './LspSession'

interface Listeners {
  onMessage: (event: LspMessageEvent, window: ShellWindow) => void
  onExited: (event: { sessionId: string; exitCode: number | null }, window: ShellWindow) => void
}

interface Entry {
  session: LspSession
  hasStarted: Promise<boolean>
  config: LspServerConfig
  workspacePath: string
  /** The window that receives the messages. The server ends when it is closed. */
  window: ShellWindow
  forgetWindow: Unsubscribe
}

interface StartRequest {
  language: string
  workspaceRoot: string
  fileExt?: string
  window: ShellWindow
}

/**
 * The language servers of all windows: one of each kind per window and folder. So a single server knows the unsaved
 * texts of all files that it supports, even if they have different languages.
 */
export class LspSessions {
  private readonly entries = new Map<string, Entry>()
  private count = 0

  constructor(private readonly listeners: Listeners) {}

  async startLspSession({ language, workspaceRoot, fileExt, window }: StartRequest): Promise<LspStartResult> {
    const config =
      serverConfigForLanguage(language) ?? (fileExt ? serverConfigForExtension(fileExt) : undefined)
    if (!config) return failed(`No LSP server configured for ${language}`)
    // The page asks the user to trust the folder, because a language server runs code of the project.
    if (!(await mayRunProgramsOf(workspaceRoot))) return failed('还没有信任这个文件夹，没有启动语言服务器')
    const running = [...this.entries].find(
      ([, entry]) =>
        entry.config === config && entry.workspacePath === workspaceRoot && entry.window === window,
    )
    const [sessionId, { hasStarted }] = running ?? this.run(config, workspaceRoot, window)
    if (await hasStarted) return { success: true, sessionId }
    this.forget(sessionId)
    return failed(
      findServerProgram(config.command)
        ? `语言服务器 ${config.command} 启动失败，请检查可执行文件是否可运行`
        : `未找到语言服务器 ${config.command}，请安装${config.npmPackage ? `（npm i -g ${config.npmPackage}）` : ''}后重试`,
    )
  }

  isReady(sessionId: string): boolean {
    return this.ready(sessionId) !== undefined
  }

  /** Returns false if the server isn't ready. */
  sendLspMessage(sessionId: string, message: LspMessage): boolean {
    const session = this.ready(sessionId)
    session?.send(message)
    return session !== undefined
  }

  lspDidOpen(sessionId: string, path: string, languageId: string, text: string): void {
    this.ready(sessionId)?.didOpen(path, languageId, text)
  }

  lspDidChange(sessionId: string, path: string, text: string, version: number): void {
    this.ready(sessionId)?.didChange(path, text, version)
  }

  lspDidClose(sessionId: string, path: string): void {
    this.ready(sessionId)?.didClose(path)
  }

  async lspRequest(sessionId: string, method: string, params: unknown, timeoutMs?: number): Promise<unknown> {
    const session = this.ready(sessionId)
    if (!session) throw new Error('LSP session not ready')
    return session.request(method, params, timeoutMs)
  }

  async stopLspSession(sessionId: string): Promise<boolean> {
    const entry = this.entries.get(sessionId)
    this.forget(sessionId)
    await entry?.session.shutdown()
    return entry !== undefined
  }

  /** Stops the servers of one window, since another window may have the same folder open. */
  async stopWorkspaceSessions(workspaceRoot: string, window: ShellWindow): Promise<void> {
    const ended = [...this.entries].filter(
      ([, entry]) => entry.workspacePath === workspaceRoot && entry.window === window,
    )
    await Promise.all(ended.map(([id]) => this.stopLspSession(id)))
  }

  async stopAllSessions(): Promise<void> {
    await Promise.all(Array.from(this.entries.keys(), (id) => this.stopLspSession(id)))
  }

  private run(config: LspServerConfig, folder: string, window: ShellWindow): [sessionId: string, Entry] {
    const sessionId = `lsp-${++this.count}-${config.id}`
    const session = new LspSession({
      config,
      folder,
      locale: 'zh-cn',
      onMessage: (message) => this.listeners.onMessage({ sessionId, message }, window),
      onExited: (exitCode) => {
        this.forget(sessionId)
        this.listeners.onExited({ sessionId, exitCode }, window)
      },
    })
    const hasStarted = session.start().catch((error: unknown) => {
      console.error(`[LSP:${config.id}] failed to start:`, messageOf(error))
      return false
    })
    const forgetWindow = window.onClosed(() => void this.stopLspSession(sessionId))
    const entry = { session, hasStarted, config, workspacePath: folder, window, forgetWindow }
    this.entries.set(sessionId, entry)
    return [sessionId, entry]
  }

  private ready(sessionId: string): LspSession | undefined {
    const session = this.entries.get(sessionId)?.session
    return session?.isReady ? session : undefined
  }

  private forget(sessionId: string): void {
    this.entries.get(sessionId)?.forgetWindow()
    this.entries.delete(sessionId)
  }
}

function failed(error: string): LspStartResult {
  console.warn(`[LSP] ${error}`)
  return { success: false, sessionId: '', error }
}
