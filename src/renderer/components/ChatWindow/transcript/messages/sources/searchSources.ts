import type { ChatMessage, SearchReference, ThinkingBlock } from '../../../../../../shared/conversation'

/** A page that an answer draws on. */
export interface SearchSource {
  url: string
  title: string
  snippet: string
  /** The site's, when the search named one. */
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

/** What was searched, then what was read of it. */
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

/** Each page once. Those that are only numbered count when no others are known. */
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

/** What the numbered marks in an answer stand for. */
export function messageReferenceMap(message: ChatMessage): Map<number, SearchSource> {
  const { sequentialRefMap = [] } = message
  if (sequentialRefMap.length === 0) return new Map(pagesOf(message).entries())
  return new Map(sequentialRefMap.toReversed().map((reference) => [reference.index, toSource(reference)]))
}
