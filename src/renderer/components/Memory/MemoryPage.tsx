/*
 * Joins the user's memories and the agent's lessons on one page and owns what their parts share.
 * One search text filters both lists, and one id says which memory the form edits. The list sets
 * that id, and the form clears it when it is done. Both data sets are loaded here and handed down,
 * so the figures, the list and the form agree.
 */
import { useState } from 'react'
import type { ViewProps } from '../../views'
import { Button, IconButton } from '../controls/buttons/Button'
import { TextField } from '../controls/Fields'
import { Figures } from '../controls/layout/Figures'
import { Page } from '../controls/layout/Page'
import { LessonList } from './LessonList'
import { MemoryForm } from './MemoryForm'
import { MemoryList } from './MemoryList'
import { useLessons, useMemories } from './useMemories'
import './memory.css'

/** The page with the user's notes for the assistant, and with what the agent has learnt. */
export function MemoryPage({ onNavigate }: ViewProps) {
  const noted = useMemories()
  const lessons = useLessons()
  const [query, setQuery] = useState('')
  const [editedId, setEditedId] = useState<string>()
  // Both lists compare against lower-case text, so the query is converted once here. Spaces alone
  // count as no search.
  const wanted = query.trim().toLowerCase()
  const { memories } = noted
  // Looked up at each render instead of being stored, so the form gets the current version. If the
  // memory is deleted, this becomes undefined, and the changed key gives an empty form for a new
  // one.
  const edited = memories.find(({ id }) => id === editedId)
  const countOf = (category: string) => memories.filter((memory) => memory.category === category).length
  // The remaining categories are counted together by subtraction: 10 memories with 3 preferences
  // and 2 projects leave 5.
  const [preferences, projects] = ['user-preference', 'project'].map(countOf) as [number, number]
  return (
    <Page
      className="memory"
      title="记忆与进化"
      back={<IconButton icon="ArrowLeft" label="返回" onClick={() => onNavigate('chat')} />}
      beside={
        <>
          <p>记录越多，助手越懂你的偏好与项目背景</p>
          <Button
            icon="RefreshCw"
            disabled={noted.isLoading || lessons.isLoading}
            onClick={() => {
              // The two reloads run side by side, and the button stays disabled while either of
              // them is loading.
              void noted.reload()
              void lessons.reload()
            }}
          >
            刷新
          </Button>
        </>
      }
    >
      <Figures
        figures={[
          ['已记录记忆', memories.length],
          ['用户偏好', preferences],
          ['项目背景', projects],
          ['其他', memories.length - preferences - projects],
        ]}
      />
      <TextField
        type="search"
        aria-label="搜索记忆"
        placeholder="搜索记忆标题或内容…"
        value={query}
        onChange={setQuery}
      />
      <div className="memory-columns">
        <MemoryList query={wanted} noted={noted} editedId={edited?.id} onEdit={setEditedId} />
        <MemoryForm
          key={edited?.id ?? ''}
          edited={edited}
          noted={noted}
          onDone={() => setEditedId(undefined)}
        />
      </div>
      <LessonList query={wanted} learnt={lessons} />
    </Page>
  )
}
