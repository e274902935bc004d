import type { ChatMessage, SearchReference, ThinkingBlock } from '../../../../../../shared/conversation'

/** A web page on which an answer is based. */
export interface SearchSource {
  url: string
  title: string
  snippet: string
  /** The site's icon, if the search has returned one. */
  icon?: string
  date?: string
}

const searched = (blocks: ThinkingBlock[]): SearchSource[] =>
  blocks
    .filter(({ type }) => type === 'search')
    .flatMap(({ searchResults = [] }) => searchResults)
    .map(({ snippet = '', siteIcon, icon, ...result }) => ({ ...result, snippet, icon: siteIcon || icon }))

const browsed = (blocks: ThinkingBlock[]): SearchSource[] =>
  blocks
    .filter(({ type }) => type === 'browse')
    .flatMap(({ browsePages = [] }) => browsePages)
    .map(({ url, title, summary = '' }) => ({ url, title, snippet: summary }))

/** Returns the search results, followed by the pages that were read. */
export const pagesOf = ({ thinkingBlocks = [] }: ChatMessage): SearchSource[] => [
  ...searched(thinkingBlocks),
  ...browsed(thinkingBlocks),
]

export const isOnlyBrowsed = ({ thinkingBlocks = [] }: ChatMessage): boolean =>
  searched(thinkingBlocks).length === 0

const toSource = ({ siteIcon, ...reference }: SearchReference): SearchSource => ({
  ...reference,
  icon: siteIcon,
})

/** Returns each page once. Cited references are only used when there are no search results. */
export function collectSearchSources(message: ChatMessage): SearchSource[] {
  const pages = pagesOf(message)
  const sources = pages.length > 0 ? pages : (message.sequentialRefMap ?? []).map(toSource)
  const seen = new Set<string>()
  return sources.filter(({ url, icon = '' }) => {
    const key = url || icon
    const isNew = key !== '' && !seen.has(key)
    seen.add(key)
    return isNew
  })
}

/** Returns the sources of the numbered citations in an answer. */
export function messageReferenceMap(message: ChatMessage): Map<number, SearchSource> {
  const { sequentialRefMap = [] } = message
  if (sequentialRefMap.length === 0) return new Map(pagesOf(message).entries())
  return new Map(sequentialRefMap.toReversed().map((reference) => [reference.index, toSource(reference)]))
}
