/*
 * Separates footnote definitions from the paragraphs that hold them, keeping those that nothing
 * refers to.
 */
import type { DocxSection } from '../section'

const reference = /\[\^([^\]\s]{1,20})\](?!:)/g
const definition = /^\s*\[\^([^\]\s]{1,20})\]:\s*(.+)$/

/** Removes the definitions of footnotes ("[^1]: …") from the sections and returns their texts by name. */
export function takeFootnotes(sections: DocxSection[]): {
  sections: DocxSection[]
  footnotes: Record<string, string>
} {
  // Searching the serialized sections also finds references in list items, table cells and runs.
  const named = new Set(Array.from(JSON.stringify(sections).matchAll(reference), ([, name]) => name))
  const found = new Map<string, string>()
  const left = sections.flatMap((section) => {
    if (section.type !== 'paragraph' || !section.text?.includes('[^')) return [section]
    const lines = section.text.split('\n').filter((line) => {
      const [, name, text] = definition.exec(line) ?? []
      if (!name || !named.has(name)) return true
      // If a name is defined twice, the last text wins.
      found.set(name, text!)
      return false
    })
    // A paragraph that held only definitions disappears entirely.
    return lines.length > 0 ? [{ ...section, text: lines.join('\n') }] : []
  })
  return { sections: found.size > 0 ? left : sections, footnotes: Object.fromEntries(found) }
}
