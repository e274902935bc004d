/*
 * Checks how sources are merged, deduplicated and numbered, using one message with search and
 * browse blocks and adding cited references where a case needs them.
 */
import { expect, it } from 'vitest'
import type { ChatMessage } from '../../../../../../shared/conversation'
import { collectSearchSources, messageReferenceMap } from './searchSources'

const answer: ChatMessage = { id: 'a', role: 'assistant', content: '', timestamp: 1 }
const found = (url: string, siteIcon?: string) => ({ title: url, url, siteIcon })
/**
 * The fixed snippet shows whether a source came from the references or from the pages.
 */
const numbered = (index: number, url: string) => ({ index, url, title: url, snippet: 'numbered' })
/**
 * The browse block comes first on purpose: search results must still precede it. One page is in
 * both blocks, and one result has no address, so its icon identifies it.
 */
const searched = {
  ...answer,
  thinkingBlocks: [
    { type: 'browse', browsePages: [found('https://b.io'), found('https://a.io')] },
    {
      type: 'search',
      searchResults: [found('https://a.io', 'https://a.io/icon'), found('', 'https://c.io/i')],
    },
  ],
}

it('lists each page once, and the cited references only when there are no other pages', () => {
  const shown = (message: ChatMessage) => collectSearchSources(message).map(({ url, icon }) => url || icon)
  const references = { sequentialRefMap: [numbered(1, 'https://r.io'), numbered(2, 'https://r.io')] }
  expect(shown({ ...searched, ...references })).toEqual(['https://a.io', 'https://c.io/i', 'https://b.io'])
  expect(shown({ ...answer, ...references })).toEqual(['https://r.io'])
  expect(shown(answer)).toEqual([])
})

it('resolves a citation by its number, or else by its position in the search results', () => {
  // Both references have number 3, and the first must win.
  const references = { sequentialRefMap: [numbered(3, 'https://first.io'), numbered(3, 'https://second.io')] }
  expect([...messageReferenceMap({ ...searched, ...references })]).toMatchObject([
    [3, { url: 'https://first.io', snippet: 'numbered' }],
  ])
  // Positions start at 0 and count duplicates: two search results, then two browsed pages, so 3 is
  // the second browsed page.
  expect(messageReferenceMap(searched).get(3)).toMatchObject({ url: 'https://a.io', snippet: '' })
})
