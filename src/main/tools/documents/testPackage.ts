/*
 * Unpacks an office file into a record of part names and texts, and throws at the first defect it
 * meets. Each XML part is scanned for its syntax, each relationship file also for targets that
 * don't exist, and at last the content type list for missing parts. The record must be complete
 * before any check, because relationships can lead to any part. `textOf` works on the texts that
 * come back.
 */
import { posix } from 'node:path'
import JSZip from 'jszip'

/** Opens an office file, checks it as strictly as office programs do, and returns its parts as text. */
export async function openPackage(bytes: Uint8Array): Promise<Record<string, string>> {
  const file = await JSZip.loadAsync(bytes)
  const parts: Record<string, string> = {}
  for (const [name, entry] of Object.entries(file.files))
    if (!entry.dir) parts[name] = await entry.async('string')
  for (const [name, xml] of Object.entries(parts)) {
    if (!/\.(?:xml|rels)$/.test(name)) continue
    checkXml(name, xml)
    if (name.endsWith('.rels')) checkRelations(name, xml, parts)
  }
  for (const [, part] of parts['[Content_Types].xml']!.matchAll(/PartName="\/([^"]+)"/g))
    if (parts[part!] === undefined) throw new Error(`${part} is listed but missing`)
  return parts
}

/** Returns the joined text of all elements with the given name, such as "w:t". */
export function textOf(xml: string, element: string): string {
  // The name must be followed by a space or ">", so "w:t" doesn't match "w:tbl". "&amp;" is
  // decoded last, otherwise "&amp;lt;" would turn into "<" instead of "&lt;".
  return Array.from(
    xml.matchAll(new RegExp(`<${element}(?: [^>]*)?>([^<]*)</${element}>`, 'g')),
    (match) => match[1],
  )
    .join('')
    .replace(/&lt;/g, '<')
    .replace(/&gt;/g, '>')
    .replace(/&quot;/g, '"')
    .replace(/&apos;/g, "'")
    .replace(/&amp;/g, '&')
}

/** The allowed children of an element, in the order that the file format requires. */
const orders: Record<string, string> = {
  font: 'b i strike condense extend outline shadow u vertAlign sz color name family charset scheme',
  'p:presentation':
    'p:sldMasterIdLst p:notesMasterIdLst p:handoutMasterIdLst p:sldIdLst p:sldSz p:notesSz p:defaultTextStyle',
  'w:pPr':
    'w:pStyle w:keepNext w:keepLines w:pageBreakBefore w:widowControl w:numPr w:pBdr w:shd w:tabs w:spacing w:ind w:contextualSpacing w:jc w:outlineLvl w:rPr w:sectPr',
}

function checkXml(name: string, xml: string): void {
  const fail = (problem: string) => {
    throw new Error(`${name}: ${problem}`)
  }
  // oxlint-disable-next-line no-control-regex -- XML forbids them
  if (/[\u0000-\u0008\u000B\u000C\u000E-\u001F\uFFFE\uFFFF]/.test(xml)) fail('a forbidden character')
  if (/&(?!(?:amp|lt|gt|quot|apos|#\d+|#x[\da-f]+);)/i.test(xml)) fail('a bare &')
  const open: string[] = []
  // Runs parallel to `open`: for each open element, the index in its order of the last child seen.
  const places: number[] = []
  // The lone "<" comes last, so it only matches where no complete tag, comment or processing
  // instruction does.
  const tag = /<(?:\?[^>]*\?|!--[^]*?--|(\/?)([\w:.-]+)((?:\s+[\w:.-]+="[^"<]*")*)\s*(\/?))>|</g
  for (const [whole, closes, element, attributes = '', isEmpty] of xml.matchAll(tag)) {
    if (whole === '<') fail('a broken tag')
    if (!element) continue
    const names = Array.from(attributes.matchAll(/([\w:.-]+)=/g), (match) => match[1])
    if (new Set(names).size < names.length) fail(`an attribute of ${element} twice`)
    // `open` still ends with the parent here, because the element itself is pushed further down.
    const order = closes ? undefined : orders[open.at(-1) ?? '']?.split(' ')
    if (order) {
      // An unlisted child gets -1 and fails too, while a repeated one passes. In "w:pPr",
      // "w:spacing" (9) after "w:jc" (12) fails.
      const place = order.indexOf(element)
      if (place < places.at(-1)!) fail(`${element} not where ${open.at(-1)} wants it`)
      places[places.length - 1] = place
    }
    if (closes && open.pop() !== element) fail(`${element} closed before its content`)
    if (closes) places.pop()
    else if (!isEmpty) places.push(0)
    if (!closes && !isEmpty) open.push(element)
  }
  if (open.length > 0) fail(`${open.join()} not closed`)
}

function checkRelations(name: string, xml: string, parts: Record<string, string>): void {
  // Targets are relative to the folder above "_rels": for "word/_rels/document.xml.rels" that is
  // "word", so "media/a.png" becomes "word/media/a.png".
  const folder = posix.dirname(posix.dirname(name))
  for (const [relation] of xml.matchAll(/<Relationship [^>]*>/g)) {
    const target = /Target="([^"]*)"/.exec(relation)![1]!
    const part = target.startsWith('/') ? target.slice(1) : posix.join(folder, target)
    if (!relation.includes('TargetMode="External"') && !(part in parts))
      throw new Error(`${name} leads to ${part}, which is missing`)
  }
}
