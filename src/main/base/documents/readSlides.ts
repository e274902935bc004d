/*
 * Turns a presentation into Markdown: a numbered heading for each slide, then its content, then
 * its notes behind a prefix. The parts are found by following relations, from the presentation to
 * the slides and from each slide to its notes and comments. `showSlides` returns the blocks
 * together with the XML that they came from, and `readSlides` joins the blocks into a text. Only
 * without a view does it go through the slides again to add the comments.
 */
import { posix } from 'node:path'
import JSZip from 'jszip'
import { readBlocks } from './readBlocks'
import type { DocumentView } from './readDocument'
import type { ShownDocument } from './readWord'
import { readXml } from './readXml'
import { type Comment, describeComment, withReviews } from './reviews'
import { type ShownBlock, showBlocks, textOfBlocks } from './shownLines'

/** Returns the text of all slides with their notes as Markdown. */
export async function readSlides(bytes: Uint8Array, view?: DocumentView): Promise<string> {
  const file = await JSZip.loadAsync(bytes)
  const text = textOfBlocks((await showSlides(file)).blocks)
  return view ? text : withReviews(text, await readComments(readerOf(file)))
}

type ReadPart = (name: string) => Promise<string>

/**
 * A part that the package lacks reads as an empty text, so callers needn't check for optional ones
 * such as relations or lists of authors.
 */
const readerOf =
  (file: JSZip): ReadPart =>
  async (name) =>
    (await file.file(name)?.async('string')) ?? ''

/** Returns the parts that hold the slides, in order, each with the parts that it refers to. */
async function slideParts(read: ReadPart): Promise<{ part: string; named: string[] }[]> {
  const presentation = 'ppt/presentation.xml'
  const targets = await partsNamedBy(presentation, read)
  // The order of the `p:sldId` elements is the order of the slides, whatever their files are
  // called. An id without a relation is skipped.
  const slides = [...readXml(await read(presentation))].flatMap((piece) =>
    piece.kind === 'open' && piece.name === 'p:sldId' ? (targets.get(piece.attribute('r:id')) ?? []) : [],
  )
  return Promise.all(
    slides.map(async (part) => ({ part, named: [...(await partsNamedBy(part, read)).values()] })),
  )
}

/** Returns the comments on all slides. Newer versions of PowerPoint store them, and their authors, under other names. */
async function readComments(read: ReadPart): Promise<string[]> {
  const authors = new Map<string | undefined, string | undefined>()
  for (const part of ['ppt/commentAuthors.xml', 'ppt/authors.xml'])
    for (const piece of readXml(await read(part)))
      if (piece.kind === 'open' && /:(?:cmAuthor|author)$/.test(piece.name))
        authors.set(piece.attribute('id'), piece.attribute('name'))
  const comments: Comment[] = []
  for (const [index, { named }] of (await slideParts(read)).entries())
    for (const part of named.filter((name) => name.includes('/comments/'))) {
      /** A comment contains its replies. */
      const open: Comment[] = []
      let isText = false
      for (const piece of readXml(await read(part))) {
        if (piece.kind === 'text') {
          // `open` is a stack, and text belongs to its last entry: the text of a reply goes to the
          // reply, and closing it returns to the comment around it.
          if (isText && open.length > 0) open.at(-1)!.text += piece.text
          continue
        }
        const isOpen = piece.kind === 'open'
        if (/:(?:text|t)$/.test(piece.name)) isText = isOpen
        else if (piece.name === 'a:p' && open.length > 0) open.at(-1)!.text += '\n'
        else if (!/:(?:cm|reply)$/.test(piece.name)) continue
        else if (!isOpen) open.pop()
        else {
          const author = authors.get(piece.attribute('authorId'))
          open.push({ author, place: `第 ${index + 1} 页`, text: '' })
          // The list gets the same object as the stack, so text that is read afterwards still
          // reaches it, and a comment stands before its replies.
          comments.push(open.at(-1)!)
        }
      }
    }
  return comments.map(describeComment)
}

export async function showSlides(file: JSZip): Promise<ShownDocument> {
  const read = readerOf(file)
  const parts = new Map<string, string>()
  const show = async (part: string, prefix = '') => {
    const xml = await read(part)
    parts.set(part, xml)
    return showBlocks(readBlocks(xml), { part, prefixOf: () => prefix })
  }
  const blocks: ShownBlock[] = []
  for (const [index, { part, named }] of (await slideParts(read)).entries()) {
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
  // For `ppt/slides/slide1.xml` this reads `ppt/slides/_rels/slide1.xml.rels`.
  const relations = await read(`${dir}/_rels/${base}.rels`)
  return new Map(
    [...readXml(relations)].flatMap((piece) => {
      if (piece.kind !== 'open' || piece.name !== 'Relationship') return []
      const target = piece.attribute('Target') ?? ''
      // A target with a leading slash counts from the root of the package, others from the folder
      // of the part: in `ppt/slides`, `../notesSlides/notesSlide1.xml` becomes
      // `ppt/notesSlides/notesSlide1.xml`.
      return [[piece.attribute('Id'), target.startsWith('/') ? target.slice(1) : posix.join(dir, target)]]
    }),
  )
}
