/*
 * Shows the chosen references and skills as tags, each with a button that takes the choice back.
 * The choices hold only types and ids, while labels and icons come from the two catalogs. A choice
 * that its catalog doesn't know gets no tag.
 */
import { Icon } from '../../../../theme/Icon'
import { dropReference, switchSkill, useChoices } from '../../state/choices'
import { CONTEXT_REFERENCE_TYPES } from '../../state/contextReferenceTypes'
import { BUILTIN_SKILL_CATALOG } from '../../state/skillCatalog'
import './tags.css'

/** What was chosen for this and the next messages. */
export function Tags() {
  const { references, skills } = useChoices()
  // Both kinds are brought to one shape, so that a single loop can render them. The kind is part
  // of the key, so a reference and a skill may share a label.
  const tags = [
    ...references.flatMap((type) => {
      const reference = CONTEXT_REFERENCE_TYPES.find((each) => each.type === type)
      return reference ? { ...reference, kind: 'reference', remove: () => dropReference(type) } : []
    }),
    ...skills.flatMap((id) => {
      const skill = BUILTIN_SKILL_CATALOG.find((each) => each.id === id)
      return skill ? { ...skill, label: skill.name, kind: 'skill', remove: () => switchSkill(id, false) } : []
    }),
  ]
  if (tags.length === 0) return null
  return (
    <div className="composer-tags">
      {tags.map(({ label, icon, kind, remove }) => (
        <span key={`${kind} ${label}`} data-kind={kind}>
          <Icon name={icon} size={12} />
          <b>{label}</b>
          <button type="button" aria-label={`移除 ${label}`} onClick={remove}>
            ✕
          </button>
        </span>
      ))}
    </div>
  )
}
