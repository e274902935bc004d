/**
 * Draws numbered SVG images with the prompt on a coloured gradient, each returned both as markup
 * and as a base64 data URI. `placeholderImages` calls `drawPlaceholder` once per index, and the
 * index sets the colours. The prompt is escaped on the way into the markup.
 */
interface Placeholder {
  /** The image as a data URI. */
  url: string
  svg: string
  description: string
}

/** Creates coloured images that show the prompt, for use without an image service. */
export function placeholderImages(prompt: string, size: string, count: number): Placeholder[] {
  return Array.from({ length: count }, (_, index) => {
    const svg = drawPlaceholder(prompt, size, index)
    return {
      url: `data:image/svg+xml;base64,${Buffer.from(svg).toString('base64')}`,
      svg,
      description: prompt,
    }
  })
}

/**
 * Expects a size such as `512x512`. The prompt is cut to 60 code points before it is escaped, so
 * neither a surrogate pair nor an entity is split.
 */
function drawPlaceholder(prompt: string, size: string, index: number): string {
  const [width, height] = size.split('x')
  // Index 0 gives 200, 1 gives 260 and 3 gives 380 - 360 = 20. The colours repeat after six
  // images.
  const hue = (60 * index + 200) % 360
  const text = 'text-anchor="middle" dominant-baseline="middle" font-family="system-ui, sans-serif"'
  return `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
  <defs>
    <linearGradient id="bg${index}" x1="0%" y1="0%" x2="100%" y2="100%">
      <stop offset="0%" stop-color="hsl(${hue}, 70%, 85%)"/>
      <stop offset="100%" stop-color="hsl(${(hue + 60) % 360}, 70%, 75%)"/>
    </linearGradient>
    <filter id="shadow"><feDropShadow dx="2" dy="2" stdDeviation="4" flood-opacity="0.15"/></filter>
  </defs>
  <rect width="${width}" height="${height}" fill="url(#bg${index})"/>
  <text x="50%" y="50%" ${text} font-size="24" fill="#555" filter="url(#shadow)">🎨 ${escapeXml([...prompt].slice(0, 60).join(''))}</text>
  <text x="50%" y="60%" ${text} font-size="14" fill="#888">(Built-in placeholder · ${size})</text>
</svg>`
}

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
}

function escapeXml(text: string): string {
  return text.replace(/[&<>"']/g, (character) => entities[character] ?? character)
}
