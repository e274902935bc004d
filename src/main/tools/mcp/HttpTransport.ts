import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import type { JSONRPCMessage } from '@modelcontextprotocol/sdk/types.js'
import { requestProblem } from '../../base/text/networkProblem'
import { withTimeout } from '../../base/processes/withTimeout'
import type { HttpConfig } from './serverConfig'

const closeTimeoutMs = 1000

/** Connects to a server at a URL. The connection is closed after the first failed request. */
export class HttpTransport extends StreamableHTTPClientTransport {
  /** The reason why the connection was closed. */
  closeReason: string | undefined

  constructor(
    private readonly name: string,
    { url, headers }: HttpConfig,
  ) {
    super(new URL(url), { requestInit: { headers }, fetch: fetchWithContentType })
  }

  override async send(message: JSONRPCMessage): Promise<void> {
    try {
      await super.send(message)
    } catch (error) {
      this.closeReason ??= `MCP HTTP Server "${this.name}" 连接失败: ${requestProblem(error)}`
      await super.close()
    }
  }

  override async close(): Promise<void> {
    this.closeReason ??= 'MCP 客户端已断开'
    await withTimeout(this.terminateSession(), closeTimeoutMs).catch(() => {}) // the server may no longer be reachable
    await super.close()
  }
}

/** Adds the content type that simple servers omit from their JSON responses, because the SDK requires it. */
async function fetchWithContentType(url: string | URL, init?: RequestInit): Promise<Response> {
  const response = await fetch(url, init)
  const { ok, body, status, statusText } = response
  if (!ok || !body || /json|event-stream/.test(response.headers.get('content-type') ?? '')) return response
  const headers = new Headers(response.headers)
  headers.set('content-type', 'application/json')
  return new Response(body, { status, statusText, headers })
}
