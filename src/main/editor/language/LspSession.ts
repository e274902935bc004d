import type { ChildProcess } from 'node:child_process'
import { mkdtempSync, rm } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { LspMessage, LspServerConfig } from '../../../shared/hostApi/lsp'
import { fileUriForPath } from '../../../shared/language/fileUri'
import { isRecord } from '../../../shared/record'
import { startProgram } from '../../base/processes/childProcess'
import { inHelperSandbox } from '../../base/processes/helperSandbox'
import { killProcessTree } from '../../base/processes/processTree'
import { joinSearchPaths } from '../../base/processes/searchPath'
import { withTimeout } from '../../base/processes/withTimeout'
import { findServerProgram } from './findServerProgram'
import { initializeParams } from './initializeParams'
import { MessageReader, writtenMessage } from './MessageReader'

interface SessionOptions {
  config: LspServerConfig
  folder: string
  /** The language for the server's messages. */
  locale?: string
  /** Receives all messages except responses to the session's own requests. */
  onMessage: (message: LspMessage) => void
  onExited?: (exitCode: number | null) => void
}

interface PendingRequest {
  resolve: (result: unknown) => void
  reject: (error: Error) => void
  timer: NodeJS.Timeout
}

/** If the server is still running after this time, it counts as started, even if it hasn't responded. */
const startMs = 1500
const initializeId = 1

/** One running language server. */
export class LspSession {
  /** Whether the server accepts messages. */
  isReady = false
  private child?: ChildProcess
  /** Messages that wait until the server has responded to the first request. */
  private queued: LspMessage[] | undefined = []
  private readonly pendingRequests = new Map<LspMessage['id'], PendingRequest>()
  /** The ids of pages start at 101, so these don't collide. */
  private lastId = 10_000
  private readonly openDocuments = new Set<string>()
  private settleStart: (hasStarted: boolean) => void = () => {}

  constructor(private readonly options: SessionOptions) {}

  async start(): Promise<boolean> {
    const program = findServerProgram(this.options.config.command)
    if (!program) return false
    const started = new Promise<boolean>((resolve) => (this.settleStart = resolve))
    await this.run(program)
    this.isReady = (await withTimeout(started, startMs)) !== false
    return this.isReady
  }

  /** Asks the server to shut down, and then ends it. */
  async shutdown(): Promise<void> {
    const child = this.child
    if (!child) return
    this.isReady = false
    if (!this.queued) {
      await this.request('shutdown', undefined, 500).catch(() => {}) // it is ended anyway
      this.notify('exit', null)
    }
    void killProcessTree(child.pid)
  }

  send(message: LspMessage): void {
    if (this.queued) this.queued.push(message)
    else this.write(message)
  }

  notify(method: string, params: unknown): void {
    this.send({ jsonrpc: '2.0', method, params })
  }

  request(method: string, params?: unknown, timeoutMs = 5000): Promise<unknown> {
    if (!this.child) return Promise.reject(new Error('LSP session not writable'))
    const id = ++this.lastId
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => {
        this.pendingRequests.delete(id)
        reject(new Error(`LSP request ${method} 超时`))
      }, timeoutMs)
      this.pendingRequests.set(id, { resolve, reject, timer })
      this.send({ jsonrpc: '2.0', id, method, params })
    })
  }

  didOpen(path: string, languageId: string, text: string): void {
    const uri = fileUriForPath(path)
    if (this.openDocuments.has(uri)) this.didClose(path) // a reloaded page opens the file again
    this.openDocuments.add(uri)
    this.notify('textDocument/didOpen', { textDocument: { uri, languageId, version: 1, text } })
  }

  didChange(path: string, text: string, version: number): void {
    const textDocument = { uri: fileUriForPath(path), version }
    this.notify('textDocument/didChange', { textDocument, contentChanges: [{ text }] })
  }

  didClose(path: string): void {
    const uri = fileUriForPath(path)
    this.openDocuments.delete(uri)
    this.notify('textDocument/didClose', { textDocument: { uri } })
  }

  private async run(program: string): Promise<void> {
    const { config, folder, locale } = this.options
    const path = joinSearchPaths(process.env.PATH ?? '', dirname(process.execPath)) // many servers are Node scripts
    const temporary = mkdtempSync(join(tmpdir(), 'quorvel-language-')) // servers don't delete their temporary files
    const env = { PATH: path, TMPDIR: temporary, TMP: temporary, TEMP: temporary }
    // The project can contain parts of the server, such as its own version of TypeScript.
    const start = await inHelperSandbox({ program, args: config.args, env }, folder)
    const child = startProgram(start.program, start.args, { cwd: folder, env: start.env })
    this.child = child
    child.once('close', () => rm(temporary, { recursive: true, force: true }, () => {}))
    const reader = new MessageReader(config.id, (message) => this.receive(message as unknown as LspMessage))
    child.stdout?.on('data', (bytes: Buffer) => reader.read(bytes))
    child.stderr?.resume()
    // A broken pipe is reported by the end of the process.
    for (const stream of [child.stdin, child.stdout, child.stderr]) stream?.on('error', () => {})
    child.once('error', (error) => {
      console.error(`[LSP:${config.id}] spawn error:`, error.message)
      this.end()
    })
    child.once('exit', (code) => {
      this.end()
      this.options.onExited?.(code)
    })
    const params = initializeParams(config, folder, locale)
    this.write({ jsonrpc: '2.0', id: initializeId, method: 'initialize', params })
  }

  private end(): void {
    this.child = undefined
    this.isReady = false
    this.settleStart(false)
    for (const { reject, timer } of this.pendingRequests.values()) {
      clearTimeout(timer)
      reject(new Error('LSP session not ready'))
    }
    this.pendingRequests.clear()
  }

  private write(message: LspMessage): void {
    const input = this.child?.stdin
    if (input?.writable) input.write(writtenMessage(message))
    else console.warn(`[LSP:${this.options.config.id}] Cannot send, process not writable`)
  }

  private receive(message: LspMessage): void {
    const isReply = message.method === undefined
    if (isReply && message.id === initializeId) return this.initialized(message)
    if (isReply && this.settle(message)) return
    if (!isReply && message.id !== undefined) this.write(responseTo(message))
    this.options.onMessage(message)
  }

  private initialized({ error }: LspMessage): void {
    const { id, initOptions } = this.options.config
    if (error) {
      console.error(`[LSP:${id}] refused to start:`, error.message)
      return void killProcessTree(this.child?.pid)
    }
    const held = this.queued ?? []
    this.queued = undefined
    this.notify('initialized', {})
    // The YAML server accepts schemas only this way.
    if (initOptions?.schemas) this.notify('json/schemaAssociations', [initOptions.schemas])
    for (const message of held) this.write(message)
    this.settleStart(true)
  }

  private settle({ id, result, error }: LspMessage): boolean {
    const pending = this.pendingRequests.get(id)
    if (!pending) return false
    this.pendingRequests.delete(id)
    clearTimeout(pending.timer)
    if (error) pending.reject(new Error(error.message ?? 'LSP request failed'))
    else pending.resolve(result)
    return true
  }
}

/** Returns the response to a server's request. Some servers wait for it before they continue. */
function responseTo({ id, method, params }: LspMessage): LspMessage {
  const reply = { jsonrpc: '2.0', id } as const
  if (method === 'client/registerCapability') return { ...reply, result: null }
  if (method === 'workspace/configuration' && isRecord(params) && Array.isArray(params.items))
    return { ...reply, result: params.items.map(() => null) }
  return { ...reply, error: { code: -32601, message: `Method not found: ${method}` } }
}
