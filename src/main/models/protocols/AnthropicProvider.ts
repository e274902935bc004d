/*
 * Turns a chat into a streamed Messages request and reads the events that come back. `body` groups
 * the messages into turns while chaining a digest over them, then picks the thinking option from
 * those turns and stores the digest under them. Once the answer is in, `ModelClient.ask` saves
 * that digest as `follows` beside the thinking, and a later request returns the thinking only if
 * its own digest at that point is the same. `EventReader` passes the answer to the collector piece
 * by piece.
 */
import { createHash } from 'node:crypto'
import { thinksAdaptively } from '../../../shared/models/models'
import { isRecord, type JsonRecord, parseRecord } from '../../../shared/record'
import type { AnswerCollector } from './AnswerCollector'
import { refusedAnswer } from '../request/ModelError'
import type { Progress } from '../request/streamRequest'
import { answerInOrder } from '../request/answerInOrder'
import { callArguments } from '../request/callArguments'
import { imagesOf, textOf } from '../request/messageContent'
import { repairMessages } from '../request/repairMessages'
import { type AnswerReader, ModelClient } from './ModelClient'
import type { ChatOptions, LLMMessage, ProviderConfig } from '../request/types'
import { count, whenAboveZero } from '../request/usage'

/**
 * Neighbouring messages of one role share a turn, so `content` can hold blocks of several
 * messages.
 */
interface Turn {
  role: 'user' | 'assistant'
  content: JsonRecord[]
}

/** In tokens. The service accepts no smaller budget. */
const LEAST_THINKING = 1024
/**
 * Reached once the answer limit is 32,000 or more, since the budget is half of the limit.
 */
const MOST_THINKING = 16_000

const isThinking = (block: unknown): block is JsonRecord =>
  isRecord(block) && (block.type === 'thinking' || block.type === 'redacted_thinking')

/**
 * Uses the protocol of Claude. Its signed thinking is only accepted after the same tools and messages as it was written
 * after, so it is left out once anything before it has changed.
 */
export class AnthropicProvider extends ModelClient {
  /** The digests of requests, by their lists of messages. */
  private readonly digests = new WeakMap<object, string>()
  /**
   * Field initialisers run after `super()`, so `config` is already set here.
   */
  private readonly isAdaptive = thinksAdaptively(this.config.model)

  constructor(config: ProviderConfig) {
    // Bases ending in `/`, `/v1` or `/v1/` all lead to the same address, because the ending is
    // removed before `/v1` is added.
    const address = `${config.baseUrl.replace(/\/+$|\/v1\/*$/, '')}/v1`
    super(config, {
      name: 'Anthropic',
      url: `${address}/messages`,
      modelsUrl: `${address}/models?limit=1000`,
      headers: () => ({ 'x-api-key': config.apiKey, 'anthropic-version': '2023-06-01' }),
    })
  }

  protected override body(messages: LLMMessage[], options: ChatOptions): JsonRecord {
    const tools = (options.tools ?? []).map(({ name, description, input_schema }) => ({
      name: this.toolNames.wireName(name),
      description,
      input_schema,
    }))
    const { system, turns, digest } = this.conversation(repairMessages(messages), tools)
    // The key must be the very array that goes out as `messages`, because `digestOf` finds it by
    // identity.
    this.digests.set(turns, digest)
    const limit = this.maxTokens(options) ?? 8192 // the service requires a limit
    const thinking = this.thinking(limit, options, turns)
    // A temperature goes out only without thinking and for models that aren't adaptive, and is
    // capped, so 1.5 becomes 1.
    return {
      model: this.config.model,
      max_tokens: limit,
      thinking,
      system: system.length > 0 ? [cached({ type: 'text', text: system.join('\n\n') })] : undefined,
      messages: turns,
      stream: true,
      temperature:
        options.temperature === undefined || thinking || this.isAdaptive
          ? undefined
          : Math.min(options.temperature, 1),
      ...(tools.length > 0
        ? {
            tools,
            tool_choice: {
              type: options.tool_choice === 'required' ? 'any' : (options.tool_choice ?? 'auto'),
            },
          }
        : {}),
    }
  }

  /**
   * Returns the thinking option. The service rejects it with a forced call, or if its own thinking before the last
   * calls is missing.
   */
  private thinking(limit: number, options: ChatOptions, turns: Turn[]): object | undefined {
    const { withoutReasoning, tool_choice } = options
    if (!this.facts.reasons || withoutReasoning || tool_choice === 'required') return undefined
    if (this.isAdaptive) return { type: 'adaptive', display: 'summarized' }
    const last = turns.findLast(({ role }) => role === 'assistant')?.content ?? []
    // `answerBlocks` may have dropped the thinking, which leaves a turn with calls that doesn't
    // open with a thinking block. A turn without calls doesn't matter here.
    const isBroken = last.some(({ type }) => type === 'tool_use') && !isThinking(last[0])
    // A limit of 8192 gives a budget of 4096. A limit of 2000 gives 1000, which is below the
    // minimum, so thinking stays off.
    const budget = Math.min(MOST_THINKING, Math.floor(limit / 2))
    return isBroken || budget < LEAST_THINKING ? undefined : { type: 'enabled', budget_tokens: budget }
  }

  /**
   * The service caches a request up to its first difference from the previous one. So only the system messages at the
   * start go into `system`; later ones stay in place and are sent as user messages.
   */
  private conversation(messages: LLMMessage[], tools: object[]) {
    const isTalk = ({ role }: LLMMessage) => role !== 'system'
    // With system messages only, `findIndex` returns -1 and both bounds become 0. `system` is then
    // empty, and all the messages follow the opening user turn as user text.
    const talkStart = Math.max(0, messages.findIndex(isTalk))
    const talkEnd = messages.findLastIndex(isTalk) + 1
    const system = messages.slice(0, talkStart).map(textOf)
    const turns: Turn[] = []
    // Starting from the system texts and tools means that a change in either one invalidates all
    // earlier thinking.
    let digest = extendDigest('', [system, tools])
    const add = (role: Turn['role'], content: JsonRecord[]) => {
      // Thinking is left out of the digest, so dropping it from one answer doesn't invalidate the
      // thinking of later ones.
      for (const block of content) if (!isThinking(block)) digest = extendDigest(digest, [role, block])
      const last = turns.at(-1)
      // Results of several calls in a row thus end up in a single user turn.
      if (last?.role === role) last.content.push(...content)
      else turns.push({ role, content })
    }
    const talk = messages.slice(talkStart, talkEnd)
    if (talk[0]?.role !== 'user') add('user', [{ type: 'text', text: '请继续。' }])
    // `digest` covers everything before this answer when it is passed on, so it must be read
    // before `add` extends it.
    for (const message of talk)
      if (message.role === 'assistant') add('assistant', this.answerBlocks(message, digest))
      else add('user', this.blocks(message))
    if (turns.at(-1)?.role === 'assistant') add('user', [{ type: 'text', text: '请继续。' }])
    // Must come after the digests are computed, since the marks move with each request and would
    // change them. It must also precede the closing system messages, which would otherwise take
    // the last mark.
    markCacheEnds(turns)
    // System messages at the end only apply to this request.
    for (const message of messages.slice(talkEnd)) add('user', [{ type: 'text', text: textOf(message) }])
    return { system, turns, digest }
  }

  protected override digestOf({ messages }: JsonRecord): string | undefined {
    return this.digests.get(messages as Turn[])
  }

  private blocks(message: LLMMessage): JsonRecord[] {
    const text = textOf(message)
    // Blank text is dropped, while other text keeps its outer spaces.
    const seen = [
      ...(text.trim() ? [{ type: 'text', text }] : []),
      ...imagesOf(message).map(({ type, base64 }) => ({
        type: 'image',
        source: { type: 'base64', media_type: type, data: base64 },
      })),
    ]
    if (message.role === 'tool')
      return [{ type: 'tool_result', tool_use_id: wireId(message.tool_call_id ?? ''), content: seen }]
    return seen
  }

  private answerBlocks(message: LLMMessage, digest: string): JsonRecord[] {
    const calls = (message.tool_calls ?? []).map((call) => ({
      type: 'tool_use',
      id: wireId(call.id),
      name: this.toolNames.wireName(call.function.name),
      input: callArguments(call).fields,
    }))
    const { parts = [], follows } = message.thinking ?? {}
    // Thinking without a stored digest has `follows` undefined, which never equals a digest, so it
    // isn't returned.
    const isReturned = follows === digest && this.limits.refusals.returnedThinking() !== 'none'
    return answerInOrder({
      parts: isReturned ? parts : [],
      text: textOf(message),
      calls,
      toBlock: (text) => ({ type: 'text', text }),
    })
  }

  protected override reader(answer: AnswerCollector): AnswerReader {
    return new EventReader(this.name, answer)
  }
}

/** Returns the digest of a request that begins with one of the digest `before`. */
const extendDigest = (before: string, added: unknown): string =>
  createHash('sha256')
    .update(before + JSON.stringify(added))
    .digest('base64')

/**
 * Marks the end of this request and of the previous one. The service searches its cache only some twenty blocks back
 * from a mark, and a round with many calls adds more blocks.
 */
function markCacheEnds(turns: Turn[]): void {
  // For user, assistant, user, assistant, user, this marks the last blocks of the third and fifth
  // turns.
  for (const { content } of turns.filter(({ role }) => role === 'user').slice(-2)) {
    const lastBlock = content.at(-1)
    if (lastBlock) cached(lastBlock)
  }
}

/** Marks the end of a part that the next request repeats, so that the service can cache it. */
function cached(block: JsonRecord): JsonRecord {
  // Changes the block in place, which is why `markCacheEnds` can ignore the result.
  return Object.assign(block, { cache_control: { type: 'ephemeral' } })
}

/**
 * Replaces characters other than ASCII letters, digits, `_` and `-`, so `call.1:a` becomes
 * `call_1_a`. Calls and their results must both pass through here, or they would no longer match.
 */
function wireId(id: string): string {
  return id.replace(/[^\w-]/g, '_')
}

/**
 * Reasons not listed here, such as `end_turn`, become `stop` in `readEnd`.
 */
const finishReasons: Record<string, string> = {
  max_tokens: 'length',
  model_context_window_exceeded: 'length',
  tool_use: 'tool_calls',
  refusal: 'refusal',
}

/**
 * Progress runs from waiting through answering and finished to ended. The prompt figures come with
 * the first event and are kept until `readEnd` can combine them with the output count.
 */
class EventReader implements AnswerReader {
  private progress: Progress = 'waiting'
  private prompt = 0
  private cacheFigures = {}
  /** The latest block of thinking. */
  private thinking: JsonRecord | undefined

  constructor(
    private readonly service: string,
    private readonly answer: AnswerCollector,
  ) {}

  read(line: string): Progress {
    // Other lines, such as `event:`, are skipped, because the data repeats the type of the event.
    const event = line.startsWith('data:') ? parseRecord(line.slice(5)) : undefined
    if (event) this.readEvent(event)
    if (this.progress === 'waiting' && this.answer.hasBegun) this.progress = 'answering'
    return this.progress
  }

  private readEvent(event: JsonRecord): void {
    const delta = isRecord(event.delta) ? event.delta : {}
    switch (event.type) {
      case 'message_start':
        return this.readStart(isRecord(event.message) ? event.message : {})
      case 'content_block_start':
        return this.readBlock(event.content_block, Number(event.index))
      case 'content_block_delta':
        this.answer.addText(delta.text)
        this.answer.addReasoning(delta.thinking)
        this.readThinking(delta)
        // The arguments arrive in fragments. The block's index is the `place` that ties them to
        // the call opened in `readBlock`.
        if (typeof delta.partial_json === 'string')
          this.answer.addCall({ place: Number(event.index), arguments: delta.partial_json })
        return
      case 'message_delta':
        return this.readEnd(delta, isRecord(event.usage) ? event.usage : {})
      case 'message_stop':
        this.progress = 'ended'
        return
      case 'error':
        throw this.failed(event.error)
    }
  }

  private readStart(message: JsonRecord): void {
    const usage = isRecord(message.usage) ? message.usage : {}
    const cacheRead = count(usage.cache_read_input_tokens)
    const cacheCreation = count(usage.cache_creation_input_tokens)
    // `input_tokens` excludes cached tokens: 10 new, 900 read and 100 written make a prompt of
    // 1010.
    this.prompt = count(usage.input_tokens) + cacheRead + cacheCreation
    this.cacheFigures = whenAboveZero({ cacheRead, cacheCreation })
    if (typeof message.model === 'string') this.answer.modelName = message.model
  }

  private readBlock(block: unknown, index: number): void {
    // The collector and `readThinking` share this copy. Later pieces are written into it, so
    // replacing the object instead would detach them from the answer.
    if (isThinking(block)) this.answer.addSigned((this.thinking = { ...block }))
    if (!isRecord(block) || block.type !== 'tool_use') return
    this.answer.addCall({ place: index, id: String(block.id), name: String(block.name) })
  }

  private readThinking({ thinking, signature }: JsonRecord): void {
    const { thinking: block } = this
    if (!block) return
    // Text grows piece by piece, whereas a signature replaces the one before.
    if (typeof thinking === 'string') block.thinking = `${String(block.thinking ?? '')}${thinking}`
    if (typeof signature === 'string') block.signature = signature
  }

  private readEnd(delta: JsonRecord, usage: JsonRecord): void {
    const completion = count(usage.output_tokens)
    const { prompt } = this
    // Without any counts, usage stays unset and `ModelClient.ask` fills in an estimate.
    if (prompt + completion > 0)
      this.answer.usage = {
        prompt,
        completion,
        total: prompt + completion,
        lastPrompt: prompt,
        ...this.cacheFigures,
      }
    if (typeof delta.stop_reason !== 'string') return
    this.answer.finishReason = finishReasons[delta.stop_reason] ?? 'stop'
    this.progress = 'finished'
  }

  private failed(error: unknown): Error {
    // The failure arrives as an event, so a status is chosen for it here.
    const overloaded = isRecord(error) && error.type === 'overloaded_error'
    return refusedAnswer(this.service, overloaded ? 529 : 500, JSON.stringify({ error }))
  }
}
