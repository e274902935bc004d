import type { PackageParts } from '../soundPackage'

const fontOrder = [
  'b',
  'i',
  'strike',
  'outline',
  'shadow',
  'u',
  'vertAlign',
  'sz',
  'color',
  'name',
  'family',
  'charset',
  'scheme',
]

/** The workbook writer puts the properties of a font in an order of its own. */
export async function mendWorkbook(parts: PackageParts): Promise<void> {
  await parts.change(/^xl\/styles\.xml$/, (xml) =>
    xml.replace(/(<font>)(.*?)(<\/font>)/gs, (_, start: string, properties: string, end: string) => {
      const inOrder = Array.from(properties.matchAll(/<(\w+)[^>]*\/>/g)).toSorted(
        (a, b) => fontOrder.indexOf(a[1]!) - fontOrder.indexOf(b[1]!),
      )
      return start + inOrder.map(([property]) => property).join('') + end
    }),
  )
}
