/*
 * Renders a skill as a card with its source, category, tags, version and size. The actions sit in
 * a component of their own, which SkillDialog also uses, so card and dialog offer the same
 * choices. Changes go through the functions from useSkills; nothing is stored here.
 */
import type { SkillCategory, SkillListEntry } from '../../../shared/hostApi/skills'
import { formatFileSize } from '../../../shared/text/formatFileSize'
import { Icon } from '../../theme/Icon'
import type { IconName } from '../../theme/icons'
import { Badge } from '../controls/Badge'
import { Button } from '../controls/buttons/Button'
import { Switch } from '../controls/Fields'
import { sourceNames, type Skills } from './useSkills'

/**
 * The keys are the category names that the card also displays. The Record type makes a category
 * without an icon a type error.
 */
const icons: Record<SkillCategory, IconName> = {
  文档处理: 'FileText',
  开发工具: 'FileCode',
  浏览器自动化: 'Globe',
  数据分析: 'TrendingUp',
  多媒体: 'Image',
  效率工具: 'Zap',
}

interface SkillCardProps {
  skill: SkillListEntry
  actions: Skills
  onOpen(): void
}

export function SkillCard({ skill, actions, onOpen }: SkillCardProps) {
  const { name, description, source, category, tags, version, size, isEnabled, isHeldBack } = skill
  // React would write a false data attribute as "false", and a selector for the bare attribute
  // would still match; undefined leaves it out.
  return (
    <li data-off={!isEnabled || isHeldBack || undefined}>
      <h2>
        <Icon name={icons[category]} size={16} />
        <button type="button" title={name} onClick={onOpen}>
          {name}
        </button>
        <Badge>{sourceNames[source]}</Badge>
      </h2>
      <p>{description}</p>
      <small>{[category, ...tags].join(' · ')}</small>
      <footer>
        <small>{[version, formatFileSize(size)].filter(Boolean).join(' · ')}</small>
        <SkillActions skill={skill} actions={actions} />
      </footer>
    </li>
  )
}

/**
 * The source decides the buttons: a project skill can be uninstalled, a global one can be copied
 * while a project is open, and a built-in one has only the switch.
 */
export function SkillActions({ skill, actions }: Omit<SkillCardProps, 'onOpen'>) {
  return (
    <>
      {skill.source === 'project' && (
        <Button kind="quiet" onClick={() => void actions.uninstall(skill)}>
          卸载
        </Button>
      )}
      {skill.source === 'global' && actions.hasProject && (
        <Button
          kind="quiet"
          title="复制一份到这个项目，和项目一起保存"
          onClick={() => void actions.install(skill)}
        >
          放进项目
        </Button>
      )}
      <Switch
        isOn={skill.isEnabled}
        label="启用技能"
        title={skill.isEnabled ? '已启用' : '已停用'}
        onChange={(isOn) => void actions.setEnabled(skill, isOn)}
      />
    </>
  )
}
