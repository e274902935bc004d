import type { PackageParts } from '../fixPackage'

/**
 * Fixes errors in the files of pptxgenjs: it lists parts that don't exist, uses the same id for several shapes,
 * repeats a paragraph's properties before each of its runs, and puts the notes master after the slides. Also sets the theme's link colour, because links ignore the colour of their
 * text.
 */
export async function fixSlides(parts: PackageParts, linkColor: string): Promise<void> {
  await parts.change(/^ppt\/theme\/theme\d+\.xml$/, (xml) =>
    xml.replace(/(<a:(?:fol)?[hH]link><a:srgbClr val=")\w+/g, `$1${linkColor}`),
  )
  await parts.change(/^\[Content_Types\]\.xml$/, (xml) =>
    xml.replace(/<Override PartName="\/([^"]+)"[^>]*>/g, (entry, part: string) =>
      parts.has(part) ? entry : '',
    ),
  )
  await parts.change(/^ppt\/slides\/slide\d+\.xml$/, (xml) => {
    let id = 0
    return xml
      .replace(/<p:cNvPr id="\d+"/g, () => `<p:cNvPr id="${++id}"`)
      .replace(/(?<=<\/a:r>)<a:pPr\b.*?<\/a:pPr>/gs, '')
  })
  await parts.change(/^ppt\/presentation\.xml$/, (xml) => {
    const [notesMaster = ''] = /<p:notesMasterIdLst>.*?<\/p:notesMasterIdLst>/s.exec(xml) ?? []
    return xml.replace(notesMaster, '').replace('</p:sldMasterIdLst>', `$&${notesMaster}`)
  })
}
