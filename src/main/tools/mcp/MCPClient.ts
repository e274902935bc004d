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
const greeting = z.looseObject({ protocolVersion: z.string().catch(protocolVersion) })

/** A server may first have to be downloaded. */
const greetingMs = 120_000
const listMs = 30_000
const callMs = 60_000

interface RequestOptions {
  timeout: number
  /** What is said when that time has passed. */
  late?: string
  signal?: AbortSignal
}

/** The library's own client turns away servers that leave out a part of their greeting. */
class Connection extends Protocol<Request, Notification, Result> {
  protected assertCapabilityForMethod() {}
  protected assertNotificationCapability() {}
  protected assertRequestHandlerCapability() {}
  protected assertTaskCapability() {}
  protected assertTaskHandlerCapability() {}
}

/** The link to one MCP server: a process that it starts and ends, or an address. */
export class MCPClient {
  private connection = new Connection()
  private transport: ProcessTransport | HttpTransport | EventStreamTransport | undefined
  private opening: Promise<void> | undefined

  constructor(
    private readonly name: string,
    private readonly config: unknown,
  ) {}

  /** Does nothing while the server is there; one that has ended is started again. */
  connect(): Promise<void> {
    if (!this.opening || !this.connection.transport) this.opening = this.open()
    return this.opening
  }

  private async open(): Promise<void> {
    const config = checkServerConfig(this.config)
    this.connection = new Connection()
    const Http = usesEventStream(this.config) ? EventStreamTransport : HttpTransport
    this.transport = 'url' in config ? new Http(this.name, config) : new ProcessTransport(this.name, config)
    try {
      await this.connection.connect(this.transport)
      const params = { protocolVersion, capabilities: {}, clientInfo }
      const server = await this.request('initialize', params, greeting, { timeout: greetingMs })
      this.connection.transport?.setProtocolVersion?.(server.protocolVersion)
      await this.connection.notification({ method: 'notifications/initialized' })
    } catch (error) {
      await this.disconnect()
      throw error
    }
  }

  async disconnect(): Promise<void> {
    await this.transport?.close()
  }

  async listTools(): Promise<ToolDescription[]> {
    const tools: ToolDescription[] = []
    const seen = new Set<string>()
    let cursor: string | undefined
    do {
      if (cursor) seen.add(cursor)
      const page = await this.request('tools/list', cursor ? { cursor } : {}, toolPage, { timeout: listMs })
      tools.push(...page.tools)
      cursor = page.nextCursor
    } while (cursor && !seen.has(cursor))
    return tools
  }

  callTool(name: string, args: ToolArgs, signal?: AbortSignal): Promise<Result> {
    const late = `MCP 工具 "${name}" 调用超时（60s）。服务器 "${this.name}" 可能无响应，请改用内置工具（file-read / file-write / shell-exec 等）完成该操作，不要重试此 MCP 工具。`
    const params = { name, arguments: args }
    return this.request('tools/call', params, ResultSchema, { timeout: callMs, late, signal })
  }

  private async request<Schema extends z.ZodType>(
    method: string,
    params: Request['params'],
    answer: Schema,
    { timeout, late = `MCP 请求超时: ${method} (${this.name})`, signal }: RequestOptions,
  ): Promise<z.output<Schema>> {
    try {
      return await this.connection.request({ method, params }, answer, { timeout, signal })
    } catch (error) {
      const isLate = error instanceof McpError && isRecord(error.data) && error.data.timeout === timeout
      throw new Error(isLate ? late : this.failureText(error), { cause: error })
    }
  }

  private failureText(error: unknown): string {
    if (!(error instanceof McpError)) return messageOf(error)
    const { code, message } = error
    const { ending } = this.transport ?? {}
    if (code === ErrorCode.ConnectionClosed && ending) return ending
    return `MCP 错误 (${code}): ${message.replace(/^MCP error -?\d+: /, '')}`
  }
}
