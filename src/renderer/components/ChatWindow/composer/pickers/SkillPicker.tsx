import { useSyncExternalStore } from 'react'
import { getSetting, subscribeSettings } from '../../../../storage/settingsDb'
import { filterInstalledSkills } from '../../../../stores/skillStates'
import { switchSkill, useChoices } from '../../state/choices'
import { PickerPanel, PickerRow, type PickerProps } from './PickerPanel'
import { BUILTIN_SKILL_CATALOG } from '../../state/skillCatalog'

/** The skills that are installed; one that is chosen is in use from then on. */
export function SkillPicker({ onChosen, onClose }: PickerProps) {
  const active = useChoices(({ skills }) => skills)
  useSyncExternalStore(subscribeSettings, () => getSetting('quorvel_skill_states'))
  return (
    <PickerPanel onClose={onClose} label="选择技能" emptyText="暂无已安装技能，请前往技能市场安装">
      {filterInstalledSkills(BUILTIN_SKILL_CATALOG).map(({ id, icon, name, description }) => (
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
