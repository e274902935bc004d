import { Readable } from 'node:stream'
import { pipeline } from 'node:stream/promises'
import { cloudPaths } from '../../../shared/deployment'
import { attachFiles, readFiles } from './attachments'
import { readChunks } from './completionStream'
import type { Conversations } from './conversations'
import type { ModelRelay } from './hostedModel'
import { Refusal, sendJson, type Call, type Route } from './routes'

/** Chat completions under the paths of the hosted models, all answered by the model that the user connected. */
export function hostedChatRoutes(relay: ModelRelay, conversations: Conversations): Route[] {
  const complete = async (call: Call) => {
    const { files, ...body } = await call.readBody()
    const messages = attachFiles(body.messages, readFiles(files))
    const answer = await relay.ask({ ...body, messages }, call.signal)
    if (!body.stream) return sendJson(call.response, 200, await answer.json())
    call.response.writeHead(200, { 'Content-Type': 'text/event-stream; charset=utf-8' })
    // A reader that goes away ends the stream, which ends the request to the model.
    await pipeline(Readable.from(asEvents(answer)), call.response)
  }

  return [
    ...[cloudPaths.deepseekChat, cloudPaths.glmChat, cloudPaths.agnesChat].map((path): Route => ({
      method: 'POST',
      path,
      access: 'account',
      serve: complete,
      errorBody: ({ message }) => ({ error: { message } }),
    })),
    {
      method: 'POST',
      path: cloudPaths.conversations,
      access: 'account',
      answer: ({ account }) => conversations.begin(account.id),
    },
    /** Conversations are the page's own; none are kept here to be fetched back. */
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

async function* asEvents(answer: Response): AsyncGenerator<string> {
  for await (const chunk of readChunks(answer)) yield `data: ${JSON.stringify(chunk)}\n\n`
  yield 'data: [DONE]\n\n'
}
