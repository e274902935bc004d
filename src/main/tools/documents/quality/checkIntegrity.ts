/*
 * Reads every XML part of an office file and looks for tags that don't pair up. Damaged XML
 * becomes a critical finding for each part, whereas an unreadable archive or one without its
 * content types throws.
 */
import JSZip from 'jszip'
import { readXml } from '../../../base/documents/readXml'
import type { Findings } from './findings'

/** Checks whether an office program can open the file: the archive must be complete and its XML well-formed. */
export async function checkIntegrity(bytes: Uint8Array, findings: Findings): Promise<void> {
  const file = await JSZip.loadAsync(bytes)
  if (!file.file('[Content_Types].xml')) throw new Error('缺少 [Content_Types].xml')
  for (const part of file.file(/\.(?:xml|rels)$/)) {
    const problem = findUnclosed(await part.async('string'))
    if (problem) findings.add('critical', `${part.name} 的 XML 已损坏，文件打不开：${problem}`)
  }
}

/**
 * Keeps the open elements on a stack: in `<a><b></a>` the close finds `b` on top and is reported.
 * A close without any open element is reported too.
 */
function findUnclosed(xml: string): string | undefined {
  const open: string[] = []
  for (const piece of readXml(xml)) {
    if (piece.kind === 'open') open.push(piece.name)
    if (piece.kind !== 'close') continue
    const expected = open.pop()
    if (expected !== piece.name) return `应为 </${expected}>，却是 </${piece.name}>`
  }
  return open.length > 0 ? `<${open.at(-1)}> 没有结尾` : undefined
}
