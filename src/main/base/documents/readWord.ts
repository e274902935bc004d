import JSZip from 'jszip'
import { ListNumbers } from './listNumbers'
import { type Paragraph, readBlocks } from './readBlocks'
import { readXml } from './readXml'

/** A Word file's text as Markdown. */
export async function readWord(bytes: Uint8Array): Promise<string> {
  const file = await JSZip.loadAsync(bytes)
  const read = async (name: RegExp) => (await file.file(name)[0]?.async('string')) ?? ''
  const styles = readStyles(await read(/^word\/styles\.xml$/))
  const numbers = new ListNumbers(await read(/^word\/numbering\.xml$/))
  const write = ({ style = '', text, ...own }: Paragraph) => {
    const { outlineLevel = 9, list } = { ...lookOf(style, styles), ...own }
    const number = list?.id && list.id !== '0' && text.trim() ? numbers.next(list) : ''
    const words = [number, text.trim()].filter(Boolean).join(' ')
    if (outlineLevel < 6 && words) return `${'#'.repeat(outlineLevel + 1)} ${words.replaceAll('\n', ' ')}`
    return number ? '  '.repeat(list?.level ?? 0) + words : words
  }
  return readBlocks(await read(/^word\/document\d*\.xml$/), write).join('\n\n')
}

type Look = Pick<Paragraph, 'outlineLevel' | 'list'> & { basedOn?: string }

function readStyles(xml: string): Map<string, Look> {
  const styles = new Map<string, Look>()
  let look: Look = {}
  for (const piece of readXml(xml)) {
    if (piece.kind !== 'open') continue
    const { name, attribute } = piece
    const value = attribute('w:val')
    if (name === 'w:style') styles.set(attribute('w:styleId') ?? '', (look = {}))
    else if (name === 'w:basedOn') look.basedOn = value
    else if (name === 'w:outlineLvl') look.outlineLevel = Number(value)
    else if (name === 'w:numId') look.list = { ...look.list, id: value }
    else if (name === 'w:ilvl') look.list = { ...look.list, level: Number(value) }
    else if (name === 'w:name' && value?.toLowerCase() === 'title') look.outlineLevel = 0
  }
  return styles
}

/** With what it takes over from the styles that it is based on. */
function lookOf(style: string, styles: Map<string, Look>, depth = 0): Look {
  const { basedOn, ...look } = styles.get(style) ?? {}
  return basedOn && depth < 10 ? { ...lookOf(basedOn, styles, depth + 1), ...look } : look
}
