import { partsNamedBy } from './readSlides'
import { readXml } from './readXml'

/** Returns the names of a workbook's sheets in order, and the parts of the file that hold them. */
export async function sheetParts(
  read: (name: string) => Promise<string>,
): Promise<{ name: string; part: string }[]> {
  const parts = await partsNamedBy('xl/workbook.xml', read)
  return [...readXml(await read('xl/workbook.xml'))].flatMap((piece) => {
    if (piece.kind !== 'open' || !/^(?:\w+:)?sheet$/.test(piece.name)) return []
    return [{ name: piece.attribute('name') ?? '', part: parts.get(piece.attribute('r:id')) ?? '' }]
  })
}
