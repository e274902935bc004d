import { cloudPaths } from '../../../../shared/deployment'
import { attachFiles, readFiles } from './attachments'
import type { ConnectedModel } from './connectedModel'
import { HttpError, sendJson, type Call, type Route } from '../routes'

const errorBody = ({ message, data }: HttpError) => ({ error: { message, code: data?.code } })

/** Routes for chat completions of the hosted models. All of them use the model that the user has connected. */
export function hostedChatRoutes(model: ConnectedModel): Route[] {
  const complete = async ({ response, signal, readBody }: Call) => {
    const { files, ...body } = await readBody()
    const request = { ...body, messages: await attachFiles(body.messages, readFiles(files)) }
    if (!body.stream) return sendJson(response, 200, await model.ask(request, { signal }))
    /** Sends the response headers with the first part, so that errors before that get an HTTP error status. */
    const send = (event: object) => {
      if (!response.headersSent)
        response.writeHead(200, { 'Content-Type': 'text/event-stream; charset=utf-8' })
      response.write(`data: ${JSON.stringify(event)}\n\n`)
    }
    try {
      await model.ask(request, { signal, onChunk: send })
      response.end('data: [DONE]\n\n')
    } catch (error) {
      // If the connection to the model breaks, this connection is closed without an error message.
      if (response.headersSent && error instanceof HttpError && error.status !== 502) send(errorBody(error))
      throw error
    }
  }

  return [
    ...[cloudPaths.deepseekChat, cloudPaths.glmChat, cloudPaths.agnesChat].map((path): Route => ({
      method: 'POST',
      path,
      access: 'account',
      serve: complete,
      errorBody,
    })),
    /** The page stores its conversations itself, so this service has none. */
    { method: 'POST', path: cloudPaths.conversations, access: 'account', handle: () => undefined },
    { method: 'GET', path: cloudPaths.conversations, access: 'account', handle: () => [] },
    { method: 'GET', path: `${cloudPaths.conversations}/:id/messages`, access: 'account', handle: () => [] },
    {
      method: 'POST',
      path: '/api/deepseek/mermaid-png',
      access: 'key',
      handle: () => {
        throw new HttpError(501, '本机服务不绘制图表')
      },
    },
  ]
}
