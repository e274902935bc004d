import { cloudPaths } from '../../../../shared/deployment'
import { attachFiles, readFiles } from './attachments'
import type { ConnectedModel } from './connectedModel'
import { Refusal, sendJson, type Call, type Route } from '../routes'

/** Chat completions under the paths of the hosted models, all answered by the model that the user connected. */
export function hostedChatRoutes(model: ConnectedModel): Route[] {
  const complete = async ({ response, signal, readBody }: Call) => {
    const { files, ...body } = await readBody()
    const request = { ...body, messages: await attachFiles(body.messages, readFiles(files)) }
    if (!body.stream) return sendJson(response, 200, await model.ask(request, { signal }))
    /** The reply begins with the first piece: what is refused before it gets a status that says so. */
    const send = (event: object) => {
      if (!response.headersSent)
        response.writeHead(200, { 'Content-Type': 'text/event-stream; charset=utf-8' })
      response.write(`data: ${JSON.stringify(event)}\n\n`)
    }
    try {
      await model.ask(request, { signal, onChunk: send })
      response.end('data: [DONE]\n\n')
    } catch (error) {
      // Where the model's connection broke, this one just breaks as well.
      if (response.headersSent && error instanceof Refusal && error.status !== 502)
        send({ error: { message: error.message, code: error.status } })
      throw error
    }
  }

  return [
    ...[cloudPaths.deepseekChat, cloudPaths.glmChat, cloudPaths.agnesChat].map((path): Route => ({
      method: 'POST',
      path,
      access: 'account',
      serve: complete,
      errorBody: ({ message }) => ({ error: { message } }),
    })),
    /** Conversations are the page's own: none are kept here, to be begun or fetched back. */
    { method: 'POST', path: cloudPaths.conversations, access: 'account', answer: () => undefined },
    { method: 'GET', path: cloudPaths.conversations, access: 'account', answer: () => [] },
    { method: 'GET', path: `${cloudPaths.conversations}/:id/messages`, access: 'account', answer: () => [] },
    {
      method: 'POST',
      path: '/api/deepseek/mermaid-png',
      access: 'key',
      answer: () => {
        throw new Refusal(501, '本机服务不绘制图表')
      },
    },
  ]
}
