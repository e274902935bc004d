/*
 * Reads the requirements from a step's text while rendering and lists them in a fold that is open
 * at first. Title, description and items all come from readRequirements, so nothing is kept here
 * between renders.
 */
import { priorityNames } from '../../../../../../shared/agent/priorityNames'
import { Fold } from '../../parts/Fold'
import { useStep, type StepPlace } from '../../parts/useStep'
import { readRequirements, type RequirementItem } from './readRequirements'
import './requirements.css'

/** Shows the requirements of a goal as a list. */
export function RequirementsRow({ rowKey, ...place }: StepPlace & { rowKey: string }) {
  // A missing step counts as empty text, in which no requirements are found, so the row then
  // renders nothing.
  const found = readRequirements(useStep(place)?.content ?? '')
  if (!found) return null
  const { title, description, items } = found
  return (
    <Fold rowKey={rowKey} className="requirements" isOpenAtFirst label={<strong>{title}</strong>}>
      {() => (
        <>
          {description && <p>{description}</p>}
          <ol>
            {items.map((item, at) => (
              <Requirement key={at} item={item} />
            ))}
          </ol>
        </>
      )}
    </Fold>
  )
}

/**
 * Optional parts are left out when absent. Items read from numbered lines have no tags, hence the
 * empty default.
 */
const Requirement = ({
  item: { text, priority, id, description, tags = [], acceptance },
}: {
  item: RequirementItem
}) => (
  <li>
    {priority && (
      <em data-priority={priority} title="优先级">
        {priorityNames[priority]}
      </em>
    )}
    {text} {id && <code>{id}</code>}
    {description && <p>{description}</p>}
    {tags.map(({ text: tag, title }, at) => (
      <small key={at} title={title}>
        {tag}
      </small>
    ))}
    {acceptance && <p>验收标准：{acceptance}</p>}
  </li>
)
