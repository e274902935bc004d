import JSZip from 'jszip'

/**
 * Mends what the slide writer leaves behind, and PowerPoint may want to repair: it lists parts that it doesn't
 * write, and gives a table the number of another shape.
 */
export async function soundPackage(bytes: Uint8Array): Promise<Uint8Array> {
  const file = await JSZip.loadAsync(bytes)
  const types = '[Content_Types].xml'
  const listed = await file.file(types)!.async('string')
  file.file(
    types,
    listed.replace(/<Override PartName="\/([^"]+)"[^>]*>/g, (entry, part: string) =>
      file.file(part) ? entry : '',
    ),
  )
  for (const slide of file.file(/^ppt\/slides\/slide\d+\.xml$/)) {
    let id = 0
    const xml = await slide.async('string')
    file.file(
      slide.name,
      xml.replace(/<p:cNvPr id="\d+"/g, () => `<p:cNvPr id="${++id}"`),
    )
  }
  return file.generateAsync({ type: 'uint8array', compression: 'DEFLATE' })
}
