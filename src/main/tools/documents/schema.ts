import type { JsonSchema } from '../registry/types'

export const text = (description: string): JsonSchema => ({ type: 'string', description })
export const number = (description: string): JsonSchema => ({ type: 'number', description })
export const flag = (description: string): JsonSchema => ({ type: 'boolean', description })
export const list = (items: JsonSchema, description?: string): JsonSchema => ({
  type: 'array',
  items,
  ...(description && { description }),
})
export const texts = (description?: string) => list({ type: 'string' }, description)
export const record = (properties: Record<string, JsonSchema>, required?: string[]): JsonSchema => ({
  type: 'object',
  properties,
  ...(required && { required }),
})

/** What every document may be given beside its title. */
export const named = {
  author: text('作者（可选）'),
  filename: text('保存的文件名（不含扩展名，可选，默认用标题）'),
}
