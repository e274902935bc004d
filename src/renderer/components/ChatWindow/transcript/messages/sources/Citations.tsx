/*
 * Handles citation marks by delegation: one wrapper listens for clicks and pointer moves, and
 * `markOf` finds the mark that an event came from. `sourceOf` turns the mark's `data-ref-idx` into
 * a source, which a click opens and the hover card displays. A mark without a source still works:
 * its card has just a fallback title, and a click opens the sidebar.
 */
import type { MouseEvent, PointerEvent, ReactNode } from 'react'
import type { ChatMessage } from '../../../../../../shared/conversation'
import { openAddress } from '../../../../controls/files/openOutside'
import { HoverCard, useHovered } from '../../../../controls/overlays/HoverCard'
import { HasSources } from '../../../../Markdown/blocks/Inline'
import { MarkdownBody } from '../../../../Markdown/MarkdownBody'
import { FaviconIcon } from './FaviconIcon'
import { openSearchSidebar } from './SearchSidebar'
import { messageReferenceMap, type SearchSource } from './searchSources'
import { isWebPage } from './SourceLink'
import './sources.css'

const MAX_SNIPPET_LENGTH = 150

/** Shows the source of a numbered citation when the pointer is over it, and opens it on click. */
export function Citations({ message, children }: { message: ChatMessage; children: ReactNode }) {
  const { hovered, enter, leave, cardProps } = useHovered<Partial<SearchSource>>()
  // Without numbered references the keys are positions from 0, so index 2 gives the third page.
  // The lookup runs at each event, so it uses the current `message`.
  const sourceOf = (mark: HTMLElement) => messageReferenceMap(message).get(Number(mark.dataset.refIdx))
  const onClick = (event: MouseEvent) => {
    const mark = markOf(event)
    if (!mark) return
    event.preventDefault()
    const { url = '' } = sourceOf(mark) ?? {}
    // A result's address can be empty or have another scheme; then the sidebar opens instead.
    if (isWebPage(url)) void openAddress(url)
    else openSearchSidebar(message)
  }
  const onPointerOver = (event: PointerEvent) => {
    const mark = markOf(event)
    // `{}` still opens a card, whereas `undefined` would leave `SourceCard` nothing to spread.
    // Moving onto the card itself must not close it.
    if (mark) enter(sourceOf(mark) ?? {}, mark)
    else if (!closest(event, '.citation-card')) leave()
  }
  return (
    <div onClick={onClick} onPointerOver={onPointerOver} onPointerLeave={leave}>
      <HasSources value={messageReferenceMap(message).size > 0}>{children}</HasSources>
      {hovered && (
        <HoverCard anchor={hovered.anchor} align="left" className="citation-card" {...cardProps}>
          <SourceCard {...hovered.subject} />
        </HoverCard>
      )}
    </div>
  )
}

const closest = ({ target }: { target: EventTarget }, selector: string): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>(selector) : null

const markOf = (event: { target: EventTarget }) => closest(event, '.ref-citation')

const SourceCard = ({ title, url = '', icon, snippet = '' }: Partial<SearchSource>) => (
  <>
    <b>
      {url && <FaviconIcon src={icon} url={url} />}
      {title || '查看搜索结果'}
    </b>
    {url && <small>{url}</small>}
    {snippet && (
      <MarkdownBody
        text={snippet.length > MAX_SNIPPET_LENGTH ? `${snippet.slice(0, MAX_SNIPPET_LENGTH)}…` : snippet}
      />
    )}
  </>
)
