/*
 * Rasterises an SVG element through an image and an off-screen canvas, then offers the result for
 * download.
 */
import { downloadFile } from '../downloadFile'

const SCALE = 2

/** Saves a diagram as a PNG at twice its size, with its background colour. */
export async function exportDiagramPng(svg: SVGSVGElement): Promise<void> {
  // The view box gives the natural size regardless of zoom. A width of 300.4 becomes 601 pixels.
  const { width, height } = svg.viewBox.baseVal
  const copy = svg.cloneNode(true) as SVGSVGElement
  // The attribute list is live, so it is copied before entries are removed.
  for (const { name } of [...copy.attributes]) if (name.startsWith('data-')) copy.removeAttribute(name)
  copy.setAttribute('width', String(width))
  copy.setAttribute('height', String(height))
  copy.style.maxWidth = ''
  const image = new Image()
  image.src = `data:image/svg+xml;charset=utf-8,${encodeURIComponent(new XMLSerializer().serializeToString(copy))}`
  await image.decode()
  const canvas = new OffscreenCanvas(Math.ceil(width * SCALE), Math.ceil(height * SCALE))
  const context = canvas.getContext('2d')!
  // Read from the original, because the detached copy has no computed colours.
  context.fillStyle = getComputedStyle(svg.closest('.mermaid-diagram-container') ?? svg).backgroundColor
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(image, 0, 0, canvas.width, canvas.height)
  downloadFile('diagram.png', await canvas.convertToBlob())
}
