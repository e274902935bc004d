/** Returns a PDF with a scanned page, a picture of two by two pixels stored upside down, followed by an empty page. */
export function scannedPdf(): Buffer {
  const pixels = 'ff0000 00ff00 0000ff 202020'.replaceAll(' ', '')
  const content = 'q 200 0 0 -400 0 400 cm /I Do Q'
  const page = '/Type/Page/Parent 2 0 R/MediaBox[0 0 200 400]'
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R 6 0 R]/Count 2>>',
    `<<${page}/Resources<</XObject<</I 5 0 R>>>>/Contents 4 0 R>>`,
    `<</Length ${content.length}>>stream\n${content}\nendstream`,
    `<</Type/XObject/Subtype/Image/Width 2/Height 2/BitsPerComponent 8/ColorSpace/DeviceRGB/Filter/ASCIIHexDecode/Length ${pixels.length + 1}>>stream\n${pixels}>\nendstream`,
    `<<${page}>>`,
  ]
  const body = objects.map((object, index) => `${index + 1} 0 obj\n${object}\nendobj\n`).join('')
  return Buffer.from(`%PDF-1.4\n${body}trailer<</Size 7/Root 1 0 R>>\n%%EOF`)
}
