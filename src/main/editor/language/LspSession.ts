import type { ChildProcess } from 'node:child_process'
import { mkdtempSync, rm } from 'node:fs'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import type { LspMessage, LspServerConfig } from '../../../shared/hostApi/lsp'
import { fileUriForPath } from '../../../shared/language/fileUri'
import { isRecord } from '../../../shared/record'
import { startProgram } from '../../base/processes/childProcess'
import { killProcessTree } from '../../base/processes/processTree'
import { joinSearchPaths } from '../../base/processes/searchPath'
import { withTimeout } from '../../base/processes/withTimeout'
import { findServerProgram } from './findServerProgram'
import { initializeParams } from './initializeParams'
import { MessageReader, writtenMessage } from './MessageReader'

interface SessionOptions {
  config: LspServerConfig
  folder: string
  /** In which its messages are to be. */
  locale?: string
  /** Hears all but the replies to the session's own requests. */
  onMessage: (message: LspMessage) => void
  onExited?: (exitCode: number | null) => void
}

interface Question {
  resolve: (result: unknown) => void
  reject: (error: Error) => void
  timer: NodeJS.Timeout
}

/** After this time a server that still runs counts as started, whether it has answered or not. */
const startMs = 1500
const initializeId = 1

/** One running language server. */
export class LspSession {
  /** Whether it takes messages. */
  isReady = false
  private child?: ChildProcess
  /** Kept back, in order, until the server has answered the first request. */
  private held: LspMessage[] | undefined = []
  private readonly questions = new Map<LspMessage['id'], Question>()
  /** Pages count theirs from 101. */
  private lastId = 10_000
  private readonly openDocuments = new Set<string>()
  private settleStart: (hasStarted: boolean) => void = () => {}

  constructor(private readonly options: SessionOptions) {}

  async start(): Promise<boolean> {
    const program = findServerProgram(this.options.config.command)
    if (!program) return false
    const started = new Promise<boolean>((resolve) => (this.settleStart = resolve))
    this.run(program)
    this.isReady = (await withTimeout(started, startMs)) !== false
    return this.isReady
  }

  /** Asks the server to end, then ends it. */
  async shutdown(): Promise<void> {
    const child = this.child
    if (!child) return
    this.isReady = false
    if (!this.held) {
      await this.request('shutdown', undefined, 500).catch(() => {}) // one that doesn't answer is ended all the same
      this.notify('exit', null)
    }
    void killProcessTree(child.pid)
  }

  send(message: LspMessage): void {
    if (this.held) this.held.push(message)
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
        this.questions.delete(id)
        reject(new Error(`LSP request ${method} 超时`))
      }, timeoutMs)
      this.questions.set(id, { resolve, reject, timer })
      this.send({ jsonrpc: '2.0', id, method, params })
    })
  }

  didOpen(path: string, languageId: string, text: string): void {
    const uri = fileUriForPath(path)
    if (this.openDocuments.has(uri)) this.didClose(path) // a page that was loaded anew opens it again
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

  private run(program: string): void {
    const { config, folder, locale } = this.options
    const path = joinSearchPaths(process.env.PATH ?? '', dirname(process.execPath)) // many are scripts for Node
    const temporary = mkdtempSync(join(tmpdir(), 'quorvel-language-')) // servers leave theirs behind
    const env = { PATH: path, TMPDIR: temporary, TMP: temporary, TEMP: temporary }
    const child = startProgram(program, config.args, { cwd: folder, env })
    this.child = child
    child.once('close', () => rm(temporary, { recursive: true, force: true }, () => {}))
    const reader = new MessageReader(config.id, (message) => this.receive(message as unknown as LspMessage))
    child.stdout?.on('data', (bytes: Buffer) => reader.read(bytes))
    child.stderr?.resume()
    // What a broken pipe means is told by the end of the process.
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
    for (const { reject, timer } of this.questions.values()) {
      clearTimeout(timer)
      reject(new Error('LSP session not ready'))
    }
    this.questions.clear()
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
    if (!isReply && message.id !== undefined) this.write(answerTo(message))
    this.options.onMessage(message)
  }

  private initialized({ error }: LspMessage): void {
    const { id, initOptions } = this.options.config
    if (error) {
      console.error(`[LSP:${id}] refused to start:`, error.message)
      return void killProcessTree(this.child?.pid)
    }
    const held = this.held ?? []
    this.held = undefined
    this.notify('initialized', {})
    // The YAML server reads them nowhere else.
    if (initOptions?.schemas) this.notify('json/schemaAssociations', [initOptions.schemas])
    for (const message of held) this.write(message)
    this.settleStart(true)
  }

  private settle({ id, result, error }: LspMessage): boolean {
    const question = this.questions.get(id)
    if (!question) return false
    this.questions.delete(id)
    clearTimeout(question.timer)
    if (error) question.reject(new Error(error.message ?? 'LSP request failed'))
    else question.resolve(result)
    return true
  }
}

/** Some servers wait for it before they do anything else. */
function answerTo({ id, method, params }: LspMessage): LspMessage {
  const reply = { jsonrpc: '2.0', id } as const
  if (method === 'client/registerCapability') return { ...reply, result: null }
  if (method === 'workspace/configuration' && isRecord(params) && Array.isArray(params.items))
    return { ...reply, result: params.items.map(() => null) }
  return { ...reply, error: { code: -32601, message: `Method not found: ${method}` } }
}
