import type { JsonSchema } from '../registry/types'

// Functions that build the JSON schemas of tool arguments. Descriptions are only given where the field's name isn't
// enough.
const plain =
  (type: string) =>
  (description?: string): JsonSchema => ({ type, ...(description && { description }) })
export const text = plain('string')
export const number = plain('number')
export const flag = plain('boolean')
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

/** The arguments that set a document's file name. */
export const fileNameFields = {
  filename: text('不含扩展名，默认用标题'),
  replace: flag('替换同名的旧文件，默认另取一个名字'),
}
export const author = text()
