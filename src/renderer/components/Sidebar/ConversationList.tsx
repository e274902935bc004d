import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { withFirst } from './conversationGroups'
import { ConversationRow } from './ConversationRow'
import { useConversations } from './useConversations'
import { useWork } from './useWork'

const ROWS_AT_ONCE = 60
const AHEAD = '600px'

interface ConversationListProps {
  /** Whether the chat is the view that is shown. */
  isChatShown: boolean
  onOpen(): void
}

/** The user's conversations by day. More rows are drawn as the reader comes near the end of those that are there. */
export function ConversationList({ isChatShown, onOpen }: ConversationListProps) {
  const { groups, activeId, open, remove } = useConversations()
  const work = useWork()
  const total = groups?.reduce((sum, { conversations }) => sum + conversations.length, 0) ?? 0
  const [count, setCount] = useState(ROWS_AT_ONCE)
  return (
    <div className="sidebar-conversations">
      {groups &&
        withFirst(groups, count).map((group) => (
          <section key={group.label}>
            <h2>{group.label}</h2>
            {group.conversations.map((conversation) => (
              <ConversationRow
                key={conversation.id}
                conversation={conversation}
                isActive={isChatShown && conversation.id === activeId}
                work={work[conversation.id]}
                onOpen={() => {
                  open(conversation.id)
                  onOpen()
                }}
                onDelete={() => void remove(conversation.id)}
              />
            ))}
          </section>
        ))}
      {groups?.length === 0 && <p>还没有对话</p>}
      {count < total && <End key={count} onNear={() => setCount(count + ROWS_AT_ONCE)} />}
    </div>
  )
}

/** Tells once when it comes near the part of the list that is seen. */
function End({ onNear }: { onNear(): void }) {
  const element = useRef<HTMLDivElement>(null)
  const tell = useEffectEvent(onNear)
  useEffect(() => {
    const end = element.current!
    const look = ([entry]: IntersectionObserverEntry[]) => entry?.isIntersecting && tell()
    const observer = new IntersectionObserver(look, { root: end.parentElement, rootMargin: AHEAD })
    observer.observe(end)
    return () => observer.disconnect()
  }, [])
  return <div ref={element} />
}
