/*
 * Shows a foldable panel with the thoughts and web lookups that came before an answer. The message
 * is read in its current state, and its thoughts come either as one growing text or as a list of
 * blocks. Blocks with pages become buttons that open the search sidebar for the whole message.
 */
import type { ChatMessage, ThinkingBlock } from '../../../../../shared/conversation'
import { useAnswer } from '../../../../stores/answers/useAnswerStore'
import { Icon } from '../../../../theme/Icon'
import { formatDuration } from '../../formatDuration'
import { FaviconImage } from '../sites/FaviconImage'
import { Fold } from '../parts/Fold'
import { displayDomain } from '../sites/sites'
import { Thoughts } from '../parts/Thoughts'
import { usePacedText } from '../parts/usePacedText'
import { useThinkingFold } from '../parts/useThinkingFold'
import { openSearchSidebar } from './sources/SearchSidebar'
import './sources/sources.css'

/** Shows the model's thoughts and web searches. It is expanded until the answer's first text arrives. */
export function ThinkingPanel({ message: stored }: { message: ChatMessage }) {
  const message = useAnswer(stored)
  const { id, content, thinking = '', thinkingBlocks = [], thinkingSeconds } = message
  // Turns false with the first text of the answer, even while the rest is still streaming.
  const isThinking = Boolean(message.isStreaming) && !content
  // The key contains the message's id, which keeps the fold states of different messages apart.
  // The hook must stay above the early return.
  const fold = useThinkingFold(`${id}:thinking`, isThinking)
  if (!thinking && thinkingBlocks.length === 0) return null
  // The plain text is left out once a text block has content, or the thoughts could appear twice.
  // The duration is converted to milliseconds, so 12 seconds are passed as 12000, and a duration
  // of 0 is not shown.
  return (
    <Fold
      {...fold}
      className="thinking"
      label={
        <>
          <span data-running={isThinking || undefined}>深度思考</span>
          {Boolean(thinkingSeconds) && <small>{formatDuration(thinkingSeconds! * 1000)}</small>}
        </>
      }
    >
      {() => (
        <>
          {thinking && !thinkingBlocks.some(({ type, text }) => type === 'text' && text) && (
            <TypedThoughts text={thinking} isGrowing={isThinking} />
          )}
          {thinkingBlocks.map((block, at) => (
            <Block key={at} block={block} message={message} />
          ))}
        </>
      )}
    </Fold>
  )
}

/**
 * Separate from the panel, so that pacing runs just where the plain text is rendered.
 */
function TypedThoughts({ text, isGrowing }: { text: string; isGrowing: boolean }) {
  const typed = usePacedText(text, isGrowing)
  return <Thoughts text={typed} isGrowing={isGrowing} />
}

function Block({ block, message }: { block: ThinkingBlock; message: ChatMessage }) {
  const { type, text, searchResults = [], browsePages = [] } = block
  // Text blocks appear at once, without pacing. One that lacks a string falls through, gets no
  // pages and renders nothing.
  if (type === 'text' && typeof text === 'string') return <Thoughts text={text} isGrowing={false} />
  const pages = type === 'search' ? searchResults : type === 'browse' ? browsePages : []
  if (pages.length === 0) return null
  // The label counts all pages, but icons are limited to the first four: 6 results give the number
  // 6 and 4 icons.
  return (
    <button
      type="button"
      className="thinking-search-header"
      title="点击查看搜索结果"
      onClick={() => openSearchSidebar(message)}
    >
      <Icon name="Search" size={13} />
      {type === 'search' ? '搜索到' : '浏览了'} {pages.length} 个网页
      <span className="thinking-search-icons">
        {pages.slice(0, 4).map((page, at) => (
          <FaviconImage
            key={at}
            domain={displayDomain(page.url)}
            icon={'siteIcon' in page ? page.siteIcon : undefined}
          />
        ))}
      </span>
    </button>
  )
}
