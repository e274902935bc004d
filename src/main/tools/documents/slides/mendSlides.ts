import type { PackageParts } from '../soundPackage'

/**
 * The slide writer lists parts that it doesn't write, gives a table the number of another shape, and names the notes'
 * master behind the slides. Links take the colour of the theme, whatever colour their text has.
 */
export async function mendSlides(parts: PackageParts, linkColor: string): Promise<void> {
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
    return xml.replace(/<p:cNvPr id="\d+"/g, () => `<p:cNvPr id="${++id}"`)
  })
  await parts.change(/^ppt\/presentation\.xml$/, (xml) => {
    const [notesMaster = ''] = /<p:notesMasterIdLst>.*?<\/p:notesMasterIdLst>/s.exec(xml) ?? []
    return xml.replace(notesMaster, '').replace('</p:sldMasterIdLst>', `$&${notesMaster}`)
  })
}
