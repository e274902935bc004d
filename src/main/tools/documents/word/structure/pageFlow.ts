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
  /** Where a thesis sets its text in another way. */
  zone: Zone
}

/** Gives an abstract pages of its own, and tells for each block in which part of the document it lies. */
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
