import type { Block } from './toBlocks'
import {
  isAbstractTitle,
  isBackMatterTitle,
  isKeywordsTitle,
  isReferencesTitle,
  plainTitle,
} from './headingTitles'

export type Zone = 'abstract' | 'keywords' | 'references' | undefined

interface Place {
  startsPage: boolean
  /** The part of a thesis with special formatting that contains the block. */
  zone: Zone
}

/**
 * Finds for each block whether it starts a new page and to which part of the document it belongs. An abstract gets
 * its own pages.
 */
export function pageFlow(blocks: Block[]): Place[] {
  let zone: Zone
  let isAbstract = false

  const startChapter = (title: string): boolean => {
    if (isKeywordsTitle(title)) {
      zone = 'keywords'
      return false
    }
    const startsPage = isAbstract || isAbstractTitle(title)
    isAbstract = isAbstractTitle(title)
    if (isAbstract) zone = 'abstract'
    else if (isReferencesTitle(title)) zone = 'references'
    else if (startsPage || !isBackMatterTitle(title)) zone = undefined
    return startsPage
  }

  return blocks.map((block) => {
    const isChapter = block.type === 'heading' && block.level === 1
    const startsPage = isChapter && startChapter(plainTitle(block.title.trim()))
    if (block.type === 'paragraph' && isAbstract) zone = 'abstract'
    return { startsPage, zone }
  })
}
