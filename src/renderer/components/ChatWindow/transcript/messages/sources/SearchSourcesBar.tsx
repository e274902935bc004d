/*
 * Takes the current state of an answer from the answer store, collects its sources without
 * duplicates and puts them into a collapsible section. The header has the count and a few icons;
 * the list is built by a function that `Fold` calls only while it is open.
 */
import type { ChatMessage } from '../../../../../../shared/conversation'
import { useAnswer } from '../../../../../stores/answers/useAnswerStore'
import { Icon } from '../../../../../theme/Icon'
import { FaviconImage } from '../../sites/FaviconImage'
import { Fold } from '../../parts/Fold'
import { displayDomain } from '../../sites/sites'
import { FaviconIcon } from './FaviconIcon'
import { collectSearchSources } from './searchSources'
import { SourceLink } from './SourceLink'
import './sources.css'

/**
 * Limits the icons but not the count: with 7 sources the header says 7 and shows 5 icons.
 */
const MAX_ICONS = 5

/** Shows the web pages on which an answer is based. */
export function SearchSourcesBar({ message: stored }: { message: ChatMessage }) {
  const message = useAnswer(stored)
  const sources = collectSearchSources(message)
  // While the answer streams, its sources can still change, so the bar waits for the end. This
  // return must stay below `useAnswer`, because hooks have to run at every render.
  if (sources.length === 0 || message.isStreaming) return null
  return (
    <Fold
      rowKey={`${message.id}:sources`}
      label={
        <>
          <Icon name="Search" size={13} />
          搜索到 {sources.length} 个网页
          <span className="site-icons">
            {sources.slice(0, MAX_ICONS).map(({ url, icon }, at) => (
              <FaviconImage key={at} domain={displayDomain(url)} icon={icon} />
            ))}
          </span>
        </>
      }
    >
      {() => (
        <ul className="source-list">
          {sources.map((source, at) => (
            <li key={at}>
              <SourceLink url={source.url}>
                <FaviconIcon src={source.icon} url={source.url} />
                <b>{source.title || displayDomain(source.url)}</b>
                <small>{source.url}</small>
              </SourceLink>
            </li>
          ))}
        </ul>
      )}
    </Fold>
  )
}
