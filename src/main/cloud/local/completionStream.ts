import { Refusal } from './routes'

/** One piece of a streamed chat completion, as far as it is looked at here. */
interface Chunk {
  choices?: { delta?: Delta; finish_reason?: string | null }[]
  usage?: object | null
  error?: { message?: string } | string
}

interface Delta {
  content?: string | null
  reasoning_content?: string | null
  reasoning?: string | null
}

/**
 * The pieces of an answer. Readers stop at the finish reason, but most services count the tokens after it:
 * the finishing piece waits for the count and takes it along.
 */
export async function* readChunks(response: Response): AsyncGenerator<Chunk> {
  let last: Chunk | undefined
  for await (const chunk of allChunks(response)) {
    if (last && chunk.usage && !chunk.choices?.length) {
      last.usage = chunk.usage
    } else if (!last && !chunk.usage && chunk.choices?.some((choice) => choice.finish_reason)) {
      last = chunk
    } else {
      yield chunk
    }
    // The connection has to break as well, or the answer so far would pass for a whole one.
    if (chunk.error) throw new Refusal(502, `模型服务中途报错：${errorWords(chunk.error)}`)
  }
  if (last) yield last
}

async function* allChunks(response: Response): AsyncGenerator<Chunk> {
  if (response.headers.get('content-type')?.includes('application/json')) {
    yield asChunk((await response.json()) as Completion)
    return
  }
  for await (const text of eventTexts(response)) {
    const chunk = parseChunk(text)
    if (chunk) yield chunk
  }
}

interface Completion extends Omit<Chunk, 'choices'> {
  choices?: { message?: Delta; finish_reason?: string }[]
}

/** Some services don't stream although they were asked to. */
function asChunk({ choices, ...rest }: Completion): Chunk {
  return { ...rest, choices: choices?.map(({ message, ...choice }) => ({ ...choice, delta: message })) }
}

/** What the "data:" lines hold, up to "[DONE]". */
async function* eventTexts(response: Response): AsyncGenerator<string> {
  const decoder = new TextDecoder()
  let rest = ''
  for await (const bytes of response.body ?? []) {
    const lines = (rest + decoder.decode(bytes as Uint8Array, { stream: true })).split('\n')
    rest = lines.pop() ?? ''
    for (const line of lines) {
      const text = dataOf(line)
      if (text === '[DONE]') return
      if (text) yield text
    }
  }
  yield dataOf(rest)
}

function dataOf(line: string): string {
  return line.startsWith('data:') ? line.slice('data:'.length).trim() : ''
}

function parseChunk(text: string): Chunk | undefined {
  try {
    return JSON.parse(text) as Chunk
  } catch {
    return undefined
  }
}

function errorWords(error: NonNullable<Chunk['error']>): string {
  return typeof error === 'string' ? error : (error.message ?? '没有说明原因')
}
