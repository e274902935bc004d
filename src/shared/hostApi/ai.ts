import type { Subscribe } from '../result'

export interface ProxyRequest {
  streamId: string
  url: string
  method: string
  headers: Record<string, string>
  body?: string
}

export interface ProxyResponseHead {
  streamId: string
  ok: boolean
  status: number
  statusText: string
  headers: Record<string, string>
}

/** Requests that the main process sends for the page, the body arriving piece by piece. */
export interface AiApi {
  proxyRequest(request: ProxyRequest): Promise<ProxyResponseHead>
  abort(streamId: string): Promise<void>
  /** `chunk` holds raw bytes in base64. */
  onChunk: Subscribe<[{ streamId: string; chunk: string }]>
  onEnd: Subscribe<[{ streamId: string }]>
  onError: Subscribe<[{ streamId: string; error: string }]>
}
