import { useInstalledSkills } from '../../../../stores/skillStates'
import { switchSkill, useChoices } from '../../state/choices'
import { PickerPanel, PickerRow, type PickerProps } from './PickerPanel'
import { BUILTIN_SKILL_CATALOG } from '../../state/skillCatalog'

/** The skills that are installed; one that is chosen is in use from then on. */
export function SkillPicker({ onChosen, onClose }: PickerProps) {
  const active = useChoices(({ skills }) => skills)
  const installed = useInstalledSkills(BUILTIN_SKILL_CATALOG)
  return (
    <PickerPanel onClose={onClose} label="选择技能" emptyText="暂无已安装技能，请前往技能市场安装">
      {installed.map(({ id, icon, name, description }) => (
        <PickerRow
          key={id}
          icon={icon}
          label={name}
          description={description}
          isUsed={active.includes(id)}
          onChoose={() => {
            switchSkill(id, true)
            onChosen()
          }}
        />
      ))}
    </PickerPanel>
  )
}
