/*
 * Shows the lessons that match the search and lets the user delete one, the selected ones, the
 * search results or all of them. Every deletion takes the same path: a question, the removal and a
 * toast with the outcome. The selection is a set of ids kept apart from the lessons, so it
 * outlasts changes to the search and to the list.
 */
import { useState } from 'react'
import type { Lesson } from '../../../shared/hostApi/memory'
import { fileNameOf } from '../../fileTypes/fileTypes'
import { Badge } from '../controls/Badge'
import { Button, IconButton } from '../controls/buttons/Button'
import { Card } from '../controls/layout/Card'
import { GrowingList } from '../controls/lists/GrowingList'
import { askIfSure } from '../controls/overlays/ask'
import { showToast } from '../controls/overlays/Toast'
import { Spinner } from '../controls/Spinner'
import { formatMemoryTime } from './formatMemoryTime'
import { useLessons } from './useMemories'

/**
 * The Record type makes the compiler demand a label for each category that is added to Lesson.
 */
const LESSON_CATEGORIES: Record<Lesson['category'], string> = {
  'tool-usage': '工具用法',
  'error-pattern': '错误模式',
  'user-preference': '用户偏好',
  'best-practice': '最佳实践',
}

/**
 * Describes one deletion: what to ask, which ids to remove and what to report. The label serves as
 * the button text of the question and as the start of the failure message.
 */
interface Removal {
  title: string
  label: '删除' | '清空'
  ids: string[]
  message?: string
  done(removed: number): string
}

/** Lists what the agent has learnt from its tasks, filtered by the search. */
export function LessonList({ query, learnt }: { query: string; learnt: ReturnType<typeof useLessons> }) {
  const { lessons, isLoading, remove } = learnt
  const [chosen, setChosen] = useState<ReadonlySet<string>>(new Set())
  // The query must already be in lower case, because only the lesson's text is converted here. An
  // empty query matches every lesson. The line break keeps a match from running from the summary
  // into the detail.
  const shown = lessons.filter(({ summary, detail = '' }) =>
    `${summary}\n${detail}`.toLowerCase().includes(query),
  )
  // Taken from all lessons and not just the shown ones, so a selection hidden by the search still
  // counts and is deleted with the rest.
  const selected = lessons.filter(({ id }) => chosen.has(id)).map(({ id }) => id) // skips deleted ones
  const selectedShown = shown.filter(({ id }) => chosen.has(id))
  // Without the length check, an empty list would count as fully selected, since 0 equals 0.
  const areAllSelected = shown.length > 0 && selectedShown.length === shown.length

  // Changes only the given ids. With 5 lessons shown and 2 of them selected, the box for all adds
  // the other 3; a further click removes those 5 and leaves selected lessons that the search
  // hides.
  const toggle = (ids: string[], isOn: boolean) => {
    // Copied because React would not draw again for the same set, and the state is read-only.
    const toggled = new Set(isOn ? [...chosen, ...ids] : chosen)
    if (!isOn) for (const id of ids) toggled.delete(id)
    setChosen(toggled)
  }
  const removeAfter = async ({ title, label, ids, message, done }: Removal) => {
    if (!(await askIfSure(title, label, message))) return
    // An undefined result means failure, so it is compared explicitly: a count of 0 is still
    // reported through done.
    const removed = await remove(ids)
    showToast(removed === undefined ? `${label}失败` : done(removed))
  }
  return (
    <Card
      title={
        <>
          自动进化 <small>{lessons.length}</small>
        </>
      }
    >
      <div className="memory-tools">
        <p>AI 在每次任务后反思沉淀，自动用于改进后续任务</p>
        {selected.length > 0 && (
          <Button
            isDanger
            onClick={() =>
              void removeAfter({
                title: `确认删除选中的 ${selected.length} 条自动进化内容？`,
                label: '删除',
                ids: selected,
                // Reports the count that the removal returned, which may differ from the number in
                // the question.
                done: (removed) => `已删除 ${removed} 条`,
              })
            }
          >
            删除选中 ({selected.length})
          </Button>
        )}
        {query && shown.length > 0 && (
          <Button
            isDanger
            onClick={() =>
              void removeAfter({
                title: `确认清空当前筛选结果（${shown.length} 条）？`,
                label: '清空',
                ids: shown.map(({ id }) => id),
                // The ids are those shown when the button was clicked; typing in the search
                // afterwards does not change them.
                done: (removed) => `已清空 ${removed} 条筛选结果`,
              })
            }
          >
            清空筛选结果 ({shown.length})
          </Button>
        )}
        <IconButton
          icon="Trash2"
          label="清空全部自动进化内容"
          disabled={lessons.length === 0}
          onClick={() =>
            void removeAfter({
              title: '确认清空全部自动进化内容？',
              label: '清空',
              ids: lessons.map(({ id }) => id),
              message: 'AI 过往沉淀的经验教训将被删除，后续任务不再参考',
              // Ignores the count, since the message speaks of the whole list.
              done: () => '已清空自动进化内容',
            })
          }
        />
      </div>
      {isLoading && lessons.length === 0 && <Spinner />}
      {!isLoading && shown.length === 0 && (
        <p className="memory-none">
          {query ? '没有匹配的自动进化内容' : '暂无自动进化的内容，多用 AI 完成复杂任务后这里会积累经验'}
        </p>
      )}
      {shown.length > 0 && (
        <>
          <label className="memory-all">
            <input
              type="checkbox"
              checked={areAllSelected}
              ref={(box) => {
                // HTML has no attribute for the mixed state, so it is set on the element. This
                // inline ref is a new function at each render, which makes React call it again and
                // keeps the state current.
                if (box) box.indeterminate = selectedShown.length > 0 && !areAllSelected
              }}
              onChange={() =>
                toggle(
                  shown.map(({ id }) => id),
                  !areAllSelected,
                )
              }
            />
            全选
          </label>
          <ul className="lessons">
            <GrowingList
              items={shown}
              renderItem={(lesson) => (
                <li key={lesson.id}>
                  <input
                    type="checkbox"
                    aria-label={lesson.summary}
                    checked={chosen.has(lesson.id)}
                    onChange={({ target }) => toggle([lesson.id], target.checked)}
                  />
                  <LessonText {...lesson} />
                  <IconButton
                    icon="Trash2"
                    size={14}
                    label="删除"
                    onClick={() =>
                      void removeAfter({
                        title: '删除这条自动进化内容？',
                        label: '删除',
                        ids: [lesson.id],
                        // A single lesson needs no count in its message.
                        done: () => '已删除',
                      })
                    }
                  />
                </li>
              )}
            />
          </ul>
        </>
      )}
    </Card>
  )
}

/**
 * The details are joined with dots after empty ones are dropped, so a lesson without a workspace
 * starts with its number of uses. That number is shown even when it is 0, because it is part of a
 * text by then.
 */
const LessonText = ({ category, summary, detail, workspacePath, hitCount, createdAt }: Lesson) => (
  <div>
    <strong>{summary}</strong> <Badge data-category={category}>{LESSON_CATEGORIES[category]}</Badge>
    {detail && <p>{detail}</p>}
    <small>
      {[
        workspacePath && `项目 ${fileNameOf(workspacePath)}`,
        `复用 ${hitCount} 次`,
        formatMemoryTime(createdAt),
      ]
        .filter(Boolean)
        .join(' · ')}
    </small>
  </div>
)
