/*
 * Shows the memories that pass both the chosen category and the search, and handles deleting them.
 * The data and the change function come from the page, so the list keeps only the category as its
 * own state. Deleting one memory or clearing many first asks the user, then passes the request and
 * its messages to change. Editing just reports the id to the page.
 */
import { useState } from 'react'
import {
  clearMemories,
  clearMemoriesByCategory,
  deleteMemory,
  MEMORY_CATEGORIES,
  type MemoryItem,
} from '../../services/memoriesClient'
import { isServicePrivate } from '../../services/serverApi'
import { Badge } from '../controls/Badge'
import { Button } from '../controls/buttons/Button'
import { Card } from '../controls/layout/Card'
import { GrowingList } from '../controls/lists/GrowingList'
import { EmptyState } from '../controls/lists/EmptyState'
import { askIfSure } from '../controls/overlays/ask'
import { Spinner } from '../controls/Spinner'
import { Tabs } from '../controls/layout/Tabs'
import { formatMemoryTime } from './formatMemoryTime'
import type { useMemories } from './useMemories'

interface MemoryListProps {
  /**
   * Must be in lower case, because only the memory's text is converted before comparing.
   */
  query: string
  noted: ReturnType<typeof useMemories>
  /** The memory that is open in the form. */
  editedId?: string
  /**
   * Gets only the id; the page finds the memory that belongs to it.
   */
  onEdit(id: string): void
}

/**
 * Shares the tabs' ids with the real categories, so no category may use this id.
 */
const ALL = 'all'
/**
 * A category without an entry is shown by its id, so that memories with an unfamiliar category
 * still get a badge.
 */
const labelOf = (category: string) => MEMORY_CATEGORIES.find(({ id }) => id === category)?.label ?? category

export function MemoryList({ query, noted, editedId, onEdit }: MemoryListProps) {
  const { memories, isLoading, change } = noted
  const [category, setCategory] = useState(ALL)
  // The chosen tab has to be either ALL or the memory's own category. With ALL chosen, the first
  // entry matches for every memory.
  const ofCategory = memories.filter((memory) => [ALL, memory.category].includes(category))
  // Kept apart from the step before, because the clear button depends on the category alone.
  const shown = ofCategory.filter(({ title, content }) =>
    `${title}\n${content}`.toLowerCase().includes(query),
  )
  const remove = async ({ id }: MemoryItem) => {
    if (await askIfSure('确认删除这条记忆？', '删除'))
      await change(() => deleteMemory(id), '已删除', '删除失败')
  }
  // Clears by category and ignores the search. If a category has 10 memories and the search shows
  // 2, the request still covers all 10, which is why the question speaks of the whole category.
  const clear = async () => {
    const isAll = category === ALL
    const label = labelOf(category)
    const title = isAll ? '确认清空全部记忆？' : `确认清空「${label}」分类下全部记忆？`
    // Tells the user how far the deletion reaches: the current account with a private service,
    // otherwise this computer.
    const owner = isServicePrivate ? '当前账户下' : '这台电脑上'
    const message = `将删除${isAll ? owner : '该分类下'}所有手动记忆，不可恢复`
    if (!(await askIfSure(title, '清空', message))) return
    // The category is the one that was chosen when the button was clicked, so the request matches
    // the question even if the tab changes while it is open.
    const act = isAll ? clearMemories : () => clearMemoriesByCategory(category)
    await change(act, isAll ? '已清空全部记忆' : `已清空「${label}」分类`, '清空失败')
  }
  return (
    <Card title="我的记忆">
      <div className="memory-tools">
        <Tabs
          label="记忆分类"
          choices={[{ id: ALL, label: '全部' }, ...MEMORY_CATEGORIES]}
          current={category}
          onChange={setCategory}
        />
        <Button isDanger disabled={ofCategory.length === 0} onClick={() => void clear()}>
          {category === ALL ? '清空全部' : '清空当前分类'}
        </Button>
      </div>
      {isLoading && memories.length === 0 && <Spinner />}
      {!isLoading && shown.length === 0 && (
        <EmptyState
          icon="Brain"
          title={memories.length === 0 ? '还没有记忆' : '没有匹配的记忆'}
          hint={memories.length === 0 ? '添加第一条，助手会越来越懂你' : '换个关键词或分类试试'}
        />
      )}
      <ul className="memories">
        <GrowingList
          items={shown}
          renderItem={(memory) => (
            <li
              key={memory.id}
              data-category={memory.category}
              aria-current={memory.id === editedId || undefined}
            >
              <header>
                <strong title={memory.title}>{memory.title || '（无标题）'}</strong>
                <Badge>{labelOf(memory.category)}</Badge>
              </header>
              <p>{memory.content}</p>
              <footer>
                <time>{formatMemoryTime(memory.updated_at ?? memory.created_at)}</time>
                <Button kind="quiet" onClick={() => onEdit(memory.id)}>
                  编辑
                </Button>
                <Button kind="quiet" isDanger onClick={() => void remove(memory)}>
                  删除
                </Button>
              </footer>
            </li>
          )}
        />
      </ul>
    </Card>
  )
}
