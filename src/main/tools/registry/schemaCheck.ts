import { isRecord } from '../../../shared/record'
import { isMissing } from './BaseTool'
import type { JsonSchema } from './types'

interface SchemaError {
  /** The path of the invalid argument, such as "slides[0].title". Empty for the arguments as a whole. */
  path: string
  message: string
}

/**
 * Validates a value against a schema. Keywords that aren't supported here, such as `$ref` or `anyOf`, are ignored.
 */
export function checkSchema(schema: JsonSchema | undefined, value: unknown, path = ''): SchemaError[] {
  if (!schema || value === undefined) return []
  if (typeof schema.type === 'string' && !isOfType(schema.type, value))
    return [{ path, message: `类型应为 ${schema.type}，实际为 ${typeName(value)}` }]
  const errors: SchemaError[] = []
  if (Array.isArray(schema.enum) && !schema.enum.some((entry) => isSame(entry, value)))
    errors.push({
      path,
      message: `只能是以下值之一：${schema.enum.map((entry) => JSON.stringify(entry)).join('、')}`,
    })
  if (isRecord(value)) errors.push(...checkMembers(schema, value, path))
  if (Array.isArray(value) && isRecord(schema.items))
    errors.push(...value.flatMap((item, index) => checkSchema(schema.items, item, `${path}[${index}]`)))
  return errors
}

function checkMembers(schema: JsonSchema, value: Record<string, unknown>, path: string): SchemaError[] {
  const errors: SchemaError[] = []
  const properties = schema.properties ?? {}
  const member = (name: string) => (path ? `${path}.${name}` : name)
  const required = Array.isArray(schema.required) ? schema.required : []
  const missing = required.filter((name) => isMissing(value[name], properties[name]))
  for (const name of missing) errors.push({ path: member(name), message: '缺少必填参数' })
  for (const [name, property] of Object.entries(properties))
    if (Object.hasOwn(value, name) && !missing.includes(name))
      errors.push(...checkSchema(property, value[name], member(name)))
  return errors
}

function isOfType(type: string, value: unknown): boolean {
  switch (type) {
    case 'string':
    case 'boolean':
      return typeof value === type
    case 'number':
      return typeof value === 'number' && Number.isFinite(value)
    case 'integer':
      return Number.isInteger(value)
    case 'array':
      return Array.isArray(value)
    case 'object':
      return isRecord(value)
    case 'null':
      return value === null
    default:
      return true
  }
}

function typeName(value: unknown): string {
  return value === null ? 'null' : Array.isArray(value) ? 'array' : typeof value
}

function isSame(entry: unknown, value: unknown): boolean {
  return entry === value || JSON.stringify(entry) === JSON.stringify(value)
}

/**
 * Thrown for invalid arguments. The tool loop returns `schemaErrors` to the model so that it can correct the call.
 */
export class ToolValidationError extends Error {
  override readonly name = 'ToolValidationError'

  private constructor(
    message: string,
    readonly schemaErrors: SchemaError[],
  ) {
    super(message)
  }

  static ofArguments(tool: string, error: string, examples: unknown[]): ToolValidationError {
    const message = `工具 "${tool}" 参数错误: ${error}${exampleCalls(examples)}`
    return new ToolValidationError(message, [{ path: '', message: error }])
  }

  static ofSchema(tool: string, errors: SchemaError[], examples: unknown[]): ToolValidationError {
    const lines = [
      `工具 "${tool}" 参数不符合规格（schema 校验失败），请按以下错误修正后重试：`,
      ...errors.map((error) => `- ${error.path || '(根对象)'}: ${error.message}`),
    ]
    return new ToolValidationError(lines.join('\n') + exampleCalls(examples), errors)
  }
}

function exampleCalls(examples: unknown[]): string {
  const calls = examples.map((example) => `\n${JSON.stringify(example)}`).join('')
  return calls && `\n\n【正确调用示例】${calls}`
}
