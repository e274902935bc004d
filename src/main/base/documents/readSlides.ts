import { posix } from 'node:path'
import JSZip from 'jszip'
import { readBlocks } from './readBlocks'
import { readXml } from './readXml'

/** What stands on the slides, in their order, as Markdown. */
export async function readSlides(bytes: Uint8Array): Promise<string> {
  const file = await JSZip.loadAsync(bytes)
  const read = async (name: string) => (await file.file(name)?.async('string')) ?? ''
  const textOf = async (name: string) => readBlocks(await read(name), ({ text }) => text.trim())
  /** What a part names, by the name that it gives it. */
  const targetsOf = async (name: string) => {
    const { dir, base } = posix.parse(name)
    const relations = await read(`${dir}/_rels/${base}.rels`)
    return new Map(
      [...readXml(relations)].flatMap((piece) => {
        if (piece.kind !== 'open' || piece.name !== 'Relationship') return []
        const target = piece.attribute('Target') ?? ''
        return [[piece.attribute('Id'), target.startsWith('/') ? target.slice(1) : posix.join(dir, target)]]
      }),
    )
  }
  const presentation = 'ppt/presentation.xml'
  const targets = await targetsOf(presentation)
  const slides = [...readXml(await read(presentation))].flatMap((piece) =>
    piece.kind === 'open' && piece.name === 'p:sldId' ? (targets.get(piece.attribute('r:id')) ?? []) : [],
  )
  const pages: string[] = []
  for (const [index, slide] of slides.entries()) {
    const notes = [...(await targetsOf(slide)).values()].find((target) => target.includes('/notesSlides/'))
    const said = notes ? await textOf(notes) : []
    const spoken = said.map((text) => `> 备注：${text.replaceAll('\n', '\n> ')}`)
    pages.push([`## 第 ${index + 1} 页`, ...(await textOf(slide)), ...spoken].join('\n\n'))
  }
  return pages.join('\n\n')
}
