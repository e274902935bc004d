/*
 * Renders the pictures of PDF pages without a canvas library. For each page, picturesOn walks the
 * drawing operators and keeps track of the current matrix, so that each picture comes with its
 * place in pixels. Then draw copies the pictures onto a white RGB buffer in the order in which the
 * page paints them, so later ones cover earlier ones, and encodePng packs the result.
 */
import { getResolvedPDFJS } from 'unpdf'
import { encodePng } from './encodePng'
import { openPdf } from './readPdf'

/** The longest side of a drawn page in pixels. Models scale larger pictures down. */
const longestSide = 1600

/** A transformation from the unit square, in which PDF places each picture, to pixels. Matrices can be multiplied. */
type Matrix = readonly [number, number, number, number, number, number]

interface Picture {
  width: number
  height: number
  data: Uint8Array | Uint8ClampedArray
  place: Matrix
}

export interface DrawnPage {
  number: number
  png: Uint8Array
}

/** Draws the pictures on pages of a PDF; scanned pages contain nothing else. Pages without pictures are left out. */
export async function drawPages(bytes: Uint8Array, numbers: readonly number[]): Promise<DrawnPage[]> {
  const file = await openPdf(bytes)
  const pages: DrawnPage[] = []
  for (const number of numbers) {
    const page = await file.getPage(number)
    const { width, height } = page.getViewport({ scale: 1 })
    // A page of 595 by 842 points gets the scale 1600 / 842, about 1.9, and becomes 1131 by 1600
    // pixels.
    const viewport = page.getViewport({ scale: longestSide / Math.max(width, height) })
    const size = { width: Math.round(viewport.width), height: Math.round(viewport.height) }
    const canvas = new Uint8Array(size.width * size.height * 3).fill(255)
    const pictures = await picturesOn(page, viewport.transform as unknown as Matrix)
    for (const picture of pictures) draw(picture, canvas, size.width, size.height)
    if (pictures.length > 0) pages.push({ number, png: encodePng(canvas, size.width, size.height) })
    page.cleanup()
  }
  return pages
}

type Page = Awaited<ReturnType<Awaited<ReturnType<typeof openPdf>>['getPage']>>
type FoundImage = { width: number; height: number; data?: Uint8Array | Uint8ClampedArray }

async function picturesOn(page: Page, start: Matrix): Promise<Picture[]> {
  const { OPS } = await getResolvedPDFJS()
  const { fnArray, argsArray } = await page.getOperatorList()
  const saved: Matrix[] = []
  const pictures: Picture[] = []
  let place = start
  // Pictures are given either directly or by name. Names with "g_" are in the store shared by the
  // document's pages, others in the page's own. The callback runs once the picture is decoded.
  const load = (name: unknown) =>
    typeof name === 'string'
      ? new Promise<FoundImage>((resolve) =>
          (name.startsWith('g_') ? page.commonObjs : page.objs).get(name, resolve),
        )
      : (name as FoundImage)
  for (const [index, operation] of fnArray.entries()) {
    const args = argsArray[index] as unknown[]
    // Must come before the matrix of a form is applied below, so that the end of the form brings
    // back the place from before it.
    if (operation === OPS.save || operation === OPS.paintFormXObjectBegin) saved.push(place)
    if (operation === OPS.restore || operation === OPS.paintFormXObjectEnd) place = saved.pop() ?? start
    if (operation === OPS.transform) place = multiply(place, args as unknown as Matrix)
    if (operation === OPS.paintFormXObjectBegin && args[0]) place = multiply(place, args[0] as Matrix)
    const isMask = operation === OPS.paintImageMaskXObject
    if (!isMask && operation !== OPS.paintImageXObject && operation !== OPS.paintInlineImageXObject) continue
    const found = await load(isMask ? ((args[0] as { data?: unknown }).data ?? args[0]) : args[0])
    // A mask's size is taken from the operator's argument, because what was loaded may be bare
    // bytes without a size.
    const { width, height } = isMask ? (args[0] as FoundImage) : found
    const data = found instanceof Uint8Array ? found : found?.data
    if (data && width && height) pictures.push({ width, height, data, place })
  }
  return pictures
}

/**
 * The second matrix applies first, then the first. Doubling [2,0,0,2,0,0] times a shift
 * [1,0,0,1,10,0] gives a shift of 20, since the shift is doubled too.
 */
const multiply = ([a, b, c, d, e, f]: Matrix, [g, h, i, j, k, l]: Matrix): Matrix => [
  a * g + c * h,
  b * g + d * h,
  a * i + c * j,
  b * i + d * j,
  a * k + c * l + e,
  b * k + d * l + f,
]

/** Draws a picture. Averages several points for each pixel, because thin lines would otherwise disappear. */
function draw(
  { width, height, data, place }: Picture,
  canvas: Uint8Array,
  across: number,
  down: number,
): void {
  const [a, b, c, d, e, f] = place
  const determinant = a * d - b * c
  // A picture squeezed to a line or point covers no area, and its matrix can't be inverted below.
  if (!determinant) return
  // Bytes per pixel: 3 for RGB, 1 for grey, and a fraction if each pixel is a single bit.
  const channels = data.length / (width * height)
  const rowBytes = (width + 7) >> 3
  // Points per pixel in each direction, from 1 to 4. If four picture pixels fall on one canvas
  // pixel, the root of 4 gives 2 steps, so 4 points are averaged.
  const steps = Math.max(1, Math.min(4, Math.round(Math.sqrt((width * height) / Math.abs(determinant)))))
  const corners = [0, a, c, a + c].map((x) => x + e)
  const sides = [0, b, d, b + d].map((y) => y + f)
  const within = (value: number, most: number) => Math.max(0, Math.min(most, value))
  const [left, right] = [Math.floor(Math.min(...corners)), Math.ceil(Math.max(...corners))].map((x) =>
    within(x, across),
  )
  const [top, bottom] = [Math.floor(Math.min(...sides)), Math.ceil(Math.max(...sides))].map((y) =>
    within(y, down),
  )
  for (let y = top!; y < bottom!; y++)
    for (let x = left!; x < right!; x++) {
      let [red, green, blue, count] = [0, 0, 0, 0]
      for (let step = 0; step < steps * steps; step++) {
        // Goes back from a point inside the canvas pixel to the picture by inverting the matrix.
        // Looping over canvas pixels this way leaves no gaps in enlarged or rotated pictures.
        const dx = x + ((step % steps) + 0.5) / steps - e
        const dy = y + (Math.floor(step / steps) + 0.5) / steps - f
        const column = Math.floor(((d * dx - c * dy) / determinant) * width)
        // The unit square counts upwards, but rows are stored from the top, hence the 1 minus.
        const row = Math.floor((1 - (a * dy - b * dx) / determinant) * height)
        if (column < 0 || row < 0 || column >= width || row >= height) continue
        count++
        if (channels < 1) {
          // The highest bit is the leftmost pixel: column 10 is in byte 1 of its row, shifted by
          // 5.
          const isWhite = (data[row * rowBytes + (column >> 3)]! >> (7 - (column & 7))) & 1
          red += isWhite * 255
          green += isWhite * 255
          blue += isWhite * 255
          continue
        }
        const at = (row * width + column) * channels
        red += data[at]!
        green += data[at + (channels > 1 ? 1 : 0)]!
        blue += data[at + (channels > 1 ? 2 : 0)]!
      }
      // No point hit the picture, as in the corners around a rotated one, so what was drawn before
      // stays.
      if (count === 0) continue
      const at = (y * across + x) * 3
      canvas[at] = red / count
      canvas[at + 1] = green / count
      canvas[at + 2] = blue / count
    }
}
