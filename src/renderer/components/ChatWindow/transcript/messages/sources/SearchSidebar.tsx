/*
 * Keeps one message in a small store, so that code outside the component can open the panel.
 * `openSearchSidebar` sets the message, `SearchSidebar` draws its pages in a dialog, and closing
 * the dialog empties the store.
 */
import { create } from 'zustand'
import type { ChatMessage } from '../../../../../../shared/conversation'
import { Dialog } from '../../../../controls/overlays/Dialog'
import { MarkdownBody } from '../../../../Markdown/MarkdownBody'
import { displayDomain } from '../../sites/sites'
import { FaviconIcon } from './FaviconIcon'
import { isOnlyBrowsed, pagesOf, type SearchSource } from './searchSources'
import { SourceLink } from './SourceLink'
import './sources.css'

/** The message whose sources are shown. */
const useSearchSidebar = create<{ message?: ChatMessage }>()(() => ({}))

export const openSearchSidebar = (message: ChatMessage): void => useSearchSidebar.setState({ message })

/** Shows the search results and web pages for an answer at the side of the window. */
export function SearchSidebar() {
  // On closing, the state is replaced and not merged: merging `{}` would keep `message`, and the
  // dialog would stay open.
  const message = useSearchSidebar(({ message }) => message)
  const pages = message ? pagesOf(message) : []
  // `pagesOf` doesn't read the cited references, so a message with nothing else shows no dialog.
  if (!message || pages.length === 0) return null
  return (
    <Dialog
      title={isOnlyBrowsed(message) ? '浏览详情' : '搜索结果'}
      className="search-sidebar"
      width={400}
      onClose={() => useSearchSidebar.setState({}, true)}
    >
      <ul className="search-results">
        {pages.map((page, at) => (
          <li key={at}>
            <SourceLink url={page.url}>
              <Page page={page} />
            </SourceLink>
          </li>
        ))}
      </ul>
    </Dialog>
  )
}

const Page = ({ page: { url, icon, date, title, snippet } }: { page: SearchSource }) => (
  <>
    <small>
      <FaviconIcon src={icon} url={url} />
      {displayDomain(url) || '网页'}
      {date && <time>{dayOf(date)}</time>}
    </small>
    <strong>
      <MarkdownBody text={title} />
    </strong>
    {snippet && <MarkdownBody text={snippet} />}
  </>
)

/**
 * `as const` keeps the literal types that `toLocaleDateString` requires of its options.
 */
const DAY = { year: 'numeric', month: '2-digit', day: '2-digit' } as const

/**
 * Text that `Date` can't parse, such as "昨天", is returned unchanged instead of appearing as
 * "Invalid Date".
 */
function dayOf(date: string): string {
  const time = new Date(date)
  return Number.isNaN(time.getTime()) ? date : time.toLocaleDateString('zh-CN', DAY)
}
