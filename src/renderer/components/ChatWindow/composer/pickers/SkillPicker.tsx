/*
 * Loads the skills when the picker appears or the folder changes, and shows those that are enabled
 * and not held back. Choosing one reports the choice first, then fetches the guide and attaches
 * it.
 */
import { useEffect, useState } from 'react'
import type { SkillListEntry } from '../../../../../shared/hostApi/skills'
import { showToast } from '../../../controls/overlays/Toast'
import { attachFromEditor } from '../attachments/readAttachments'
import { PickerPanel, PickerRow, type PickerProps } from './PickerPanel'

/**
 * Lists the skills for the conversation's folder, as the skills page does. The chosen skill's guide is attached to the
 * next message.
 */
export function SkillPicker({ conversation, onChosen, onClose }: PickerProps) {
  const { id, workspacePath } = conversation
  // Undefined means that the answer is still awaited, an empty array that there is nothing to
  // show. The empty text depends on this difference, and a failed request counts as empty.
  const [skills, setSkills] = useState<SkillListEntry[]>()
  useEffect(() => {
    void hostApi.skills.list(workspacePath).then((answer) => setSkills(answer.success ? answer.data : []))
  }, [workspacePath])
  const choose = async ({ slug, name, path }: SkillListEntry) => {
    // The steps after this use only captured values and no state of the picker, so it may be gone
    // by then.
    onChosen()
    const guide = await hostApi.skills.getMd(slug, workspacePath)
    if (!guide.success) return showToast(guide.error)
    await attachFromEditor(id, { path, name: `技能：${name}.md`, content: guide.data })
  }
  const usable = skills?.filter(({ isEnabled, isHeldBack }) => isEnabled && !isHeldBack) ?? []
  return (
    <PickerPanel
      onClose={onClose}
      label="选择技能"
      emptyText={skills ? '还没有技能：可以在侧边栏的「技能」里导入' : '正在查看…'}
    >
      {usable.map((skill) => (
        <PickerRow
          key={skill.slug}
          icon="Wrench"
          label={skill.name}
          description={skill.description}
          onChoose={() => void choose(skill)}
        />
      ))}
    </PickerPanel>
  )
}
