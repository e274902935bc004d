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

/** How a document is saved. */
export const named = {
  filename: text('保存的文件名（不含扩展名，可选，默认用标题）'),
  replace: flag('替换同名的旧文件（可选；默认不替换，另取一个名字）'),
}
export const author = text('作者（可选）')
