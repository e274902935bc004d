/*
 * Joins the search results with the loaded summaries and draws a row for each match, in the order
 * of the results. A failed search and a search without matches each get their own message, and
 * without a result nothing is drawn.
 */
import { useMemo } from 'react'
import { ConversationRow } from './ConversationRow'
import type { Conversations } from './useConversations'
import type { Search } from './useSearch'

interface FoundListProps {
  found: Search['found']
  conversations: Conversations
  onShowChat(): void
}

/** The conversations that were searched for, each with the words around what was found. */
export function FoundList({ found, conversations, onShowChat }: FoundListProps) {
  const { summaries } = conversations
  // Avoids going through all summaries for each result. Until they are loaded the map is empty.
  const byId = useMemo(() => new Map(summaries?.map((summary) => [summary.id, summary])), [summaries])
  // The returns come after useMemo because React needs the same hooks in each render.
  if (!found) return null
  if (found === 'failed') return <p className="sidebar-found-none">没有搜索成功，请重试</p>
  const rows = found.flatMap(({ id, excerpt }) => {
    const conversation = byId.get(id)
    return conversation ? [{ conversation, excerpt }] : [] // it may have been deleted since
  })
  // Tests the joined rows and not found, so the message also appears when all results have been
  // deleted since the search.
  if (rows.length === 0) return <p className="sidebar-found-none">没有找到</p>
  return (
    <div className="sidebar-rows sidebar-found">
      {rows.map(({ conversation, excerpt }) => (
        <ConversationRow
          key={conversation.id}
          conversation={conversation}
          conversations={conversations}
          label={
            <>
              {conversation.title}
              <small>{excerpt}</small>
            </>
          }
          onOpen={onShowChat}
        />
      ))}
    </div>
  )
}
