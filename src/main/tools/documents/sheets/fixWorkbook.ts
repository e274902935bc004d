import type { PackageParts } from '../fixPackage'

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

/** Sorts the properties of fonts, because exceljs writes them in an order that the file format doesn't allow. */
export async function fixWorkbook(parts: PackageParts): Promise<void> {
  await parts.change(/^xl\/styles\.xml$/, (xml) =>
    xml.replace(/(<font>)(.*?)(<\/font>)/gs, (_, start: string, properties: string, end: string) => {
      const inOrder = Array.from(properties.matchAll(/<(\w+)[^>]*\/>/g)).toSorted(
        (a, b) => fontOrder.indexOf(a[1]!) - fontOrder.indexOf(b[1]!),
      )
      return start + inOrder.map(([property]) => property).join('') + end
    }),
  )
}
