import type { RolePart } from '../../../../../shared/agent/events'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { RoleAvatar } from '../../team/RoleAvatar'
import { useTeamRoles } from '../../team/teamRunSettings'
import { FoldLine } from '../parts/Fold'
import { useRowFold } from '../useUnfoldedRows'

const endings = { completed: '', failed: '没有完成', waiting: '等你回答' }

interface RoleHeadProps {
  rowKey: string
  role: RolePart
  /** Changed by it; known once it has ended. */
  files: readonly string[]
}

/** Above all that a role of a team says and does. */
export function RoleHead({ rowKey, role: { id, name, emoji, end }, files }: RoleHeadProps) {
  const [isOpen, setOpen] = useRowFold(rowKey, true)
  const color = useTeamRoles().find((role) => role.id === id)?.color
  const names = files.map(fileNameOf).join('、')
  return (
    <FoldLine isOpen={isOpen} onToggle={() => setOpen(!isOpen)}>
      <RoleAvatar emoji={emoji} color={color} />
      <strong>{name}</strong>
      {end && endings[end] && <em>{endings[end]}</em>}
      <span title={files.join('\n')}>{names}</span>
    </FoldLine>
  )
}
