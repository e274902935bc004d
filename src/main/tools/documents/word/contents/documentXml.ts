import type { IXmlableObject } from 'docx'

/** Functions that read the XML objects of the `docx` library before they are written. */

export function childrenOf(element: IXmlableObject, name: string): IXmlableObject[] {
  const children: unknown = element[name]
  return Array.isArray(children) ? (children as IXmlableObject[]) : []
}

export function attributeOf(element: IXmlableObject, name: string, attribute: string): unknown {
  const { _attr: attributes = {} } = (element[name] ?? {}) as { _attr?: Record<string, unknown> }
  return attributes[attribute]
}

/** Returns the bookmarks of a paragraph, to which the table of contents refers. */
export function bookmarksOf(block: IXmlableObject): string[] {
  const marks = childrenOf(block, 'w:p').filter((part) => 'w:bookmarkStart' in part)
  return marks.map((mark) => String(attributeOf(mark, 'w:bookmarkStart', 'w:name')))
}

export function rowsOf(block: IXmlableObject): IXmlableObject[] {
  return childrenOf(block, 'w:tbl').filter((part) => 'w:tr' in part)
}

/** Returns a copy of a table with other rows. */
export function withRows(table: IXmlableObject, rows: IXmlableObject[]): IXmlableObject {
  return { 'w:tbl': [...childrenOf(table, 'w:tbl').filter((part) => !('w:tr' in part)), ...rows] }
}

export function textOf(element: unknown): string {
  if (typeof element === 'string') return element
  if (typeof element !== 'object' || element === null) return ''
  if ('w:br' in element) return '\n'
  return Object.entries(element)
    .map(([name, value]) => (name === '_attr' ? '' : textOf(value)))
    .join('')
}
