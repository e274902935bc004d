import { isRecord } from '../../../../shared/record'
import type { BaseTool } from '../../../tools/registry/BaseTool'
import type { ToolValidationError } from '../../../tools/registry/schemaCheck'
import { getToolExamples } from '../../../tools/registry/toolExamples'
import type { ToolArgs } from '../../../tools/registry/types'
import { smartJsonParse } from '../../answers/json'
import type { CallEnvironment, ReadCall } from '../PreparedCall'

const SCHEMA_REPAIR_ROUNDS = 2
const maxSentLength = 200

type Call = Pick<ReadCall, 'name' | 'args' | 'tool'>

/**
 * Asks the model to correct arguments that don't match the tool's schema. That is cheaper than another round with the
 * whole conversation. If it fails, the arguments stay unchanged and the tool rejects them.
 */
export async function correctArguments({ name, args, tool }: Call, env: CallEnvironment): Promise<ToolArgs> {
  const { toolRegistry, stream } = env
  // Never correct commands and deletions automatically.
  if (!tool || tool.securityLevel === 'high') return args
  let corrected = args
  for (let round = 1; round <= SCHEMA_REPAIR_ROUNDS; round++) {
    const error = toolRegistry.checkArgs(name, corrected)
    if (!error) return corrected
    if (!hasAllValues(corrected, tool)) return args
    stream.emitOperation(`🔁 参数校验失败，带 schema 重问模型修正(${round}/${SCHEMA_REPAIR_ROUNDS}): ${name}`)
    const answer = await askForArguments({ name, args: corrected, tool }, error, env)
    if (!answer || !usesOnlyKnownTexts(answer, args, tool)) return args
    corrected = toolRegistry.normalizeArgs(name, answer)
  }
  return toolRegistry.checkArgs(name, corrected) ? args : corrected
}

/** Whether each missing argument may be present under a wrong name. Otherwise the model would have to invent it. */
function hasAllValues(
  args: ToolArgs,
  { inputSchema: { required = [], properties = {} } }: BaseTool,
): boolean {
  const missing = required.filter((name) => args[name] === undefined || args[name] === null)
  const others = Object.keys(args).filter((name) => !Object.hasOwn(properties, name))
  return missing.length <= others.length
}

async function askForArguments(
  { name, args, tool }: Call,
  error: ToolValidationError,
  { llmProvider, stream, signal }: CallEnvironment,
): Promise<ToolArgs | undefined> {
  // Replace long texts by placeholders, because the model would return them shortened.
  const texts: string[] = []
  const sent = replaceTexts(args, (text) =>
    text.length > maxSentLength ? `<<TEXT_${texts.push(text)}>>` : text,
  )
  const schema = tool?.inputSchema
  const examples = getToolExamples(name, schema?.examples)
  const prompt = `你刚才调用工具 "${name}" 时参数不符合其参数规格（schema 校验失败）。请根据下面的【工具参数规格】和【错误清单】修正参数，只输出修正后的 JSON 参数对象，不要包含任何解释文字或 markdown 代码块标记，且必须严格符合规格。

【工具参数规格 JSON Schema】
${JSON.stringify(schema, null, 2)}

【错误清单】
${error.schemaErrors.map(({ path, message }) => `- ${path || '(根对象)'}: ${message}`).join('\n')}

【你之前传入的参数】
${JSON.stringify(sent, null, 2)}

请只输出修正后的参数 JSON：${examples.length > 0 ? `\n\n【调用示例】\n${examples.map((example) => JSON.stringify(example)).join('\n')}` : ''}`
  try {
    const { content, tokenUsage } = await llmProvider.chat([{ role: 'user', content: prompt }], {
      responseFormat: { type: 'json_object' },
      maxTokens: 2048,
      temperature: 0,
      signal,
    })
    if (tokenUsage) stream.accumulateTokenUsage(tokenUsage)
    const answer = smartJsonParse(content)
    if (!answer.success || !isRecord(answer.data)) return undefined
    return replaceTexts(answer.data, (text) =>
      text.replace(/<<TEXT_(\d+)>>/g, (mark, at) => texts[Number(at) - 1] ?? mark),
    )
  } catch {
    return undefined // the tool then reports the invalid arguments
  }
}

function replaceTexts<Value>(value: Value, replace: (text: string) => string): Value {
  if (typeof value === 'string') return replace(value) as Value
  if (Array.isArray(value)) return value.map((item) => replaceTexts(item, replace)) as Value
  if (!isRecord(value)) return value
  return Object.fromEntries(
    Object.entries(value).map(([name, inner]) => [name, replaceTexts(inner, replace)]),
  ) as Value
}

/**
 * Whether the corrected arguments contain only texts from the original ones or from the schema, so that nothing was
 * invented.
 */
function usesOnlyKnownTexts(corrected: ToolArgs, args: ToolArgs, { inputSchema }: BaseTool): boolean {
  const known = [...textsIn(args), JSON.stringify([args, inputSchema.properties])]
  return textsIn(corrected).every((text) => known.some((each) => each.includes(text)))
}

function textsIn(value: unknown): string[] {
  if (typeof value === 'string') return [value]
  return typeof value === 'object' && value !== null ? Object.values(value).flatMap(textsIn) : []
}
