import { posix } from 'node:path'
import JSZip from 'jszip'
import { readBlocks } from './readBlocks'
import type { ShownDocument } from './readWord'
import { readXml } from './readXml'
import { type ShownBlock, showBlocks, textOfBlocks } from './shownLines'

/** Returns the text of all slides with their notes as Markdown. */
export async function readSlides(bytes: Uint8Array): Promise<string> {
  return textOfBlocks((await showSlides(await JSZip.loadAsync(bytes))).blocks)
}

export async function showSlides(file: JSZip): Promise<ShownDocument> {
  const read = async (name: string) => (await file.file(name)?.async('string')) ?? ''
  const parts = new Map<string, string>()
  const show = async (part: string, prefix = '') => {
    const xml = await read(part)
    parts.set(part, xml)
    return showBlocks(readBlocks(xml), { part, prefixOf: () => prefix })
  }
  const presentation = 'ppt/presentation.xml'
  const targets = await partsNamedBy(presentation, read)
  const slides = [...readXml(await read(presentation))].flatMap((piece) =>
    piece.kind === 'open' && piece.name === 'p:sldId' ? (targets.get(piece.attribute('r:id')) ?? []) : [],
  )
  const blocks: ShownBlock[] = []
  for (const [index, part] of slides.entries()) {
    const named = [...(await partsNamedBy(part, read)).values()]
    const notes = named.find((target) => target.includes('/notesSlides/'))
    blocks.push([{ text: `## 第 ${index + 1} 页`, prefix: '', part }], ...(await show(part)))
    if (notes) blocks.push(...(await show(notes, '> 备注：')))
  }
  return { blocks, parts }
}

/** Returns the parts that a part of the package refers to, by their relation ids. */
export async function partsNamedBy(
  part: string,
  read: (name: string) => Promise<string>,
): Promise<Map<string | undefined, string>> {
  const { dir, base } = posix.parse(part)
  const relations = await read(`${dir}/_rels/${base}.rels`)
  return new Map(
    [...readXml(relations)].flatMap((piece) => {
      if (piece.kind !== 'open' || piece.name !== 'Relationship') return []
      const target = piece.attribute('Target') ?? ''
      return [[piece.attribute('Id'), target.startsWith('/') ? target.slice(1) : posix.join(dir, target)]]
    }),
  )
}
