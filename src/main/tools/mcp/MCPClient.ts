/*
 * Speaks MCP with one server over a transport that its configuration selects. `connect` has to
 * succeed before tools are listed or called; it opens the transport and performs the `initialize`
 * handshake. All requests go through one method, which turns timeouts, closed connections and
 * server errors into readable messages. The transport keeps the reason for its closing, which then
 * replaces the SDK's general message.
 */
import { Protocol } from '@modelcontextprotocol/sdk/shared/protocol.js'
import {
  ErrorCode,
  McpError,
  type Notification,
  type Request,
  type Result,
  ResultSchema,
} from '@modelcontextprotocol/sdk/types.js'
import { z } from 'zod'
import { isRecord } from '../../../shared/record'
import { messageOf } from '../../../shared/result'
import type { ToolArgs } from '../registry/types'
import { EventStreamTransport } from './EventStreamTransport'
import { HttpTransport } from './HttpTransport'
import { ProcessTransport } from './ProcessTransport'
import { checkServerConfig, usesEventStream } from './serverConfig'
import { type ToolDescription, toolPage } from './toolDescription'

const protocolVersion = '2024-11-05'
const clientInfo = { name: 'quorvel-desktop', version: '1.0.0' }
/**
 * A missing or malformed version is replaced by our own, so an `initialize` response of `{}` is
 * accepted.
 */
const initializeResult = z.looseObject({ protocolVersion: z.string().catch(protocolVersion) })

/** Starting a server can include its download. */
const initializeTimeoutMs = 120_000
const listTimeoutMs = 30_000
const callTimeoutMs = 60_000

interface RequestOptions {
  timeout: number
  /** The error message for a timeout. */
  timeoutMessage?: string
  signal?: AbortSignal
}

/**
 * A connection without the SDK's checks of the server's capabilities, because some servers omit part of their
 * `initialize` response.
 */
class Connection extends Protocol<Request, Notification, Result> {
  /**
   * `Protocol` calls these checks and expects them to throw. Empty ones let a request go out even
   * if the server never announced the capability.
   */
  protected assertCapabilityForMethod() {}
  protected assertNotificationCapability() {}
  protected assertRequestHandlerCapability() {}
  protected assertTaskCapability() {}
  protected assertTaskHandlerCapability() {}
}

/** The connection to one MCP server, which is either a child process or a URL. */
export class MCPClient {
  private connection = new Connection()
  private transport: ProcessTransport | HttpTransport | EventStreamTransport | undefined
  private opening: Promise<void> | undefined

  constructor(
    private readonly name: string,
    private readonly config: unknown,
  ) {}

  /** Connects to the server unless it is already connected. Restarts a server that has exited. */
  connect(): Promise<void> {
    // The SDK clears `transport` once it has closed, and then a new attempt begins. Until then,
    // callers share one promise, even while the handshake is still running.
    if (!this.opening || !this.connection.transport) this.opening = this.open()
    return this.opening
  }

  private async open(): Promise<void> {
    const config = checkServerConfig(this.config)
    // Late events of an earlier transport reach the earlier connection and can't disturb this one.
    this.connection = new Connection()
    const Http = usesEventStream(this.config) ? EventStreamTransport : HttpTransport
    this.transport = 'url' in config ? new Http(this.name, config) : new ProcessTransport(this.name, config)
    try {
      // This only starts the transport. `Protocol` knows nothing of the handshake, so the steps
      // below send it in the required order: `initialize`, then the notification.
      await this.connection.connect(this.transport)
      const params = { protocolVersion, capabilities: {}, clientInfo }
      const server = await this.request('initialize', params, initializeResult, {
        timeout: initializeTimeoutMs,
      })
      this.connection.transport?.setProtocolVersion?.(server.protocolVersion)
      await this.connection.notification({ method: 'notifications/initialized' })
    } catch (error) {
      // A failed handshake would otherwise leave the transport open, and with it a process that
      // nobody uses.
      await this.disconnect()
      throw error
    }
  }

  async disconnect(): Promise<void> {
    await this.transport?.close()
  }

  async listTools(): Promise<ToolDescription[]> {
    const tools: ToolDescription[] = []
    // Some servers repeat a cursor forever. If each page names the cursor `same`, the second
    // request records it and the loop ends after that page.
    const seen = new Set<string>()
    let cursor: string | undefined
    do {
      if (cursor) seen.add(cursor)
      const page = await this.request('tools/list', cursor ? { cursor } : {}, toolPage, {
        timeout: listTimeoutMs,
      })
      tools.push(...page.tools)
      cursor = page.nextCursor
    } while (cursor && !seen.has(cursor))
    return tools
  }

  callTool(name: string, args: ToolArgs, signal?: AbortSignal): Promise<Result> {
    const timeoutMessage = `MCP 工具 "${name}" 调用超时（60s）。服务器 "${this.name}" 可能无响应，请改用内置工具（file-read / file-write / shell-exec 等）完成该操作，不要重试此 MCP 工具。`
    const params = { name, arguments: args }
    return this.request('tools/call', params, ResultSchema, {
      timeout: callTimeoutMs,
      timeoutMessage,
      signal,
    })
  }

  private async request<Schema extends z.ZodType>(
    method: string,
    params: Request['params'],
    answer: Schema,
    { timeout, timeoutMessage = `MCP 请求超时: ${method} (${this.name})`, signal }: RequestOptions,
  ): Promise<z.output<Schema>> {
    try {
      return await this.connection.request({ method, params }, answer, { timeout, signal })
    } catch (error) {
      // On a timeout the SDK throws an error whose `data` holds the limit. This tells it from an
      // error that the server sent.
      const isLate = error instanceof McpError && isRecord(error.data) && error.data.timeout === timeout
      throw new Error(isLate ? timeoutMessage : this.failureText(error), { cause: error })
    }
  }

  private failureText(error: unknown): string {
    if (!(error instanceof McpError)) return messageOf(error)
    const { code, message } = error
    const { closeReason } = this.transport ?? {}
    if (code === ErrorCode.ConnectionClosed && closeReason) return closeReason
    // The SDK puts its own prefix before the message. Without removing it, the code would appear
    // twice.
    return `MCP 错误 (${code}): ${message.replace(/^MCP error -?\d+: /, '')}`
  }
}
