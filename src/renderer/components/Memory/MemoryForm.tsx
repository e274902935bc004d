/*
 * Edits one memory, or creates one if none is given. The fields live in a draft, and saving sends
 * them through the shared change function of the memory list, which also gets the messages for
 * success and failure. Only a successful save leaves the form; after a failure the text stays for
 * another try.
 */
import { useState } from 'react'
import { createMemory, MEMORY_CATEGORIES, updateMemory, type MemoryItem } from '../../services/memoriesClient'
import { getCurrentUser } from '../../services/session/authSession'
import { Button } from '../controls/buttons/Button'
import { Card } from '../controls/layout/Card'
import { FormRow, Select, TextArea, TextField } from '../controls/Fields'
import { showToast } from '../controls/overlays/Toast'
import { useDraft } from '../controls/useDraft'
import type { useMemories } from './useMemories'

interface MemoryFormProps {
  /** The memory to change; undefined for a new one. */
  edited?: MemoryItem
  /**
   * The same object that the list uses, so that both work on one set of memories.
   */
  noted: ReturnType<typeof useMemories>
  onDone(): void
}

/**
 * Starting values of a new memory, limited to the fields that the form can change.
 */
const empty: Pick<MemoryItem, 'title' | 'content' | 'category'> = {
  title: '',
  content: '',
  category: 'general',
}

/** The form for a memory. Unsaved text is kept while another memory or page is open. */
export function MemoryForm({ edited, noted, onDone }: MemoryFormProps) {
  // The user's id keeps the drafts of different accounts apart. A new memory has no id, so its
  // name ends in "undefined", which gives all new memories of a user one common draft.
  const name = `memory ${getCurrentUser()?.id} ${edited?.id}`
  const { form, change, leave } = useDraft(name, () => edited ?? empty, onDone)
  const [isSaving, setSaving] = useState(false)
  const { title, content, category } = form
  const save = async () => {
    // Content of nothing but spaces is refused, while the title may be empty. The text itself is
    // sent untrimmed.
    if (!content.trim()) return showToast('记忆内容不能为空')
    setSaving(true)
    const isSaved = await noted.change(
      () =>
        edited ? updateMemory(edited.id, title, content, category) : createMemory(title, content, category),
      edited ? '已更新' : '已保存',
      '保存失败',
    )
    // Unlocks the fields whatever the outcome, so that a failed save can be corrected and
    // repeated.
    setSaving(false)
    if (isSaved) leave()
  }
  return (
    <Card title={edited ? '编辑记忆' : '新增记忆'}>
      <FormRow isStacked label="标题（可选）">
        <TextField
          placeholder="给这条记忆起个名字…"
          readOnly={isSaving}
          value={title}
          onChange={(title) => change({ title })}
        />
      </FormRow>
      <FormRow isStacked label="内容">
        <TextArea
          rows={7}
          autoFocus={edited !== undefined} // in a small window, the form may be outside the visible area
          placeholder="内容：比如你的偏好、项目背景、常用术语…"
          readOnly={isSaving}
          value={content}
          onChange={(content) => change({ content })}
        />
      </FormRow>
      <footer className="memory-save">
        <Select options={MEMORY_CATEGORIES} value={category} onChange={(category) => change({ category })} />
        {edited && <Button onClick={leave}>取消</Button>}
        <Button kind="primary" disabled={isSaving} onClick={() => void save()}>
          {edited ? '保存' : '添加'}
        </Button>
      </footer>
      <p className="memory-tip">
        记忆会在对话时<b>自动注入给 AI</b>
        ：它会更懂你的称呼、技术栈、写作风格与项目约定，越用越顺手。敏感信息（密码、密钥）请勿存入。
      </p>
    </Card>
  )
}
