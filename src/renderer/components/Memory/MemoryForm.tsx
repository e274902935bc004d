import { useState } from 'react'
import { createMemory, updateMemory, type MemoryItem } from '../../services/memoriesClient'
import { Button } from '../controls/buttons/Button'
import { Card } from '../controls/Card'
import { FormRow, Select, TextArea, TextField } from '../controls/Fields'
import { showToast } from '../controls/overlays/Toast'
import type { useMemories } from './useMemories'

interface MemoryFormProps {
  /** Missing for a new one. */
  edited?: MemoryItem
  noted: ReturnType<typeof useMemories>
  categories: { id: string; label: string }[]
  onDone(): void
}

export function MemoryForm({ edited, noted, categories, onDone }: MemoryFormProps) {
  const [title, setTitle] = useState(edited?.title ?? '')
  const [content, setContent] = useState(edited?.content ?? '')
  const [category, setCategory] = useState(edited?.category ?? 'general')
  const [isSaving, setSaving] = useState(false)
  const save = async () => {
    if (!content.trim()) return showToast('记忆内容不能为空')
    setSaving(true)
    const isSaved = await noted.change(
      () =>
        edited ? updateMemory(edited.id, title, content, category) : createMemory(title, content, category),
      edited ? '已更新' : '已保存',
      '保存失败',
    )
    setSaving(false)
    if (!isSaved) return
    setTitle('')
    setContent('')
    onDone()
  }
  return (
    <Card title={edited ? '编辑记忆' : '新增记忆'}>
      <FormRow isStacked label="标题（可选）">
        <TextField placeholder="给这条记忆起个名字…" value={title} onChange={setTitle} />
      </FormRow>
      <FormRow isStacked label="内容">
        <TextArea
          rows={7}
          placeholder="内容：比如你的偏好、项目背景、常用术语…"
          value={content}
          onChange={setContent}
        />
      </FormRow>
      <footer className="memory-save">
        <Select options={categories} value={category} onChange={setCategory} />
        {edited && <Button onClick={onDone}>取消</Button>}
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
