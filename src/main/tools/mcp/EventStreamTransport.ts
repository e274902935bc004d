import { SSEClientTransport } from '@modelcontextprotocol/sdk/client/sse.js'
import { requestProblem } from '../../base/text/networkProblem'
import type { HttpConfig } from './serverConfig'

/**
 * Connects to a server that sends all messages over one event stream and accepts requests at a second URL. A new
 * stream would be a new session, so the connection is closed after the first error.
 */
export class EventStreamTransport extends SSEClientTransport {
  /** The reason why the connection was closed. */
  closeReason: string | undefined

  constructor(name: string, { url, headers }: HttpConfig) {
    super(new URL(url), { requestInit: { headers } })
    this.onerror = (error) => {
      this.closeReason ??= `MCP SSE Server "${name}" 连接失败: ${requestProblem(error)}`
      void this.close()
    }
  }

  override async close(): Promise<void> {
    this.closeReason ??= 'MCP 客户端已断开'
    await super.close()
  }
}
