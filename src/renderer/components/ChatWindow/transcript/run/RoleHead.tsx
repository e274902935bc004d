/*
 * Draws the foldable line for a team role, with its avatar, its name, how it ended and the files
 * it changed. The fold state belongs to the row key, and the colour comes from the team settings.
 */
import type { RolePart } from '../../../../../shared/agent/events'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { RoleAvatar } from '../../team/RoleAvatar'
import { useTeamRoles } from '../../team/teamRunSettings'
import { FoldLine } from '../parts/Fold'
import { useRowFold } from '../useUnfoldedRows'

/**
 * The empty text hides the mark, so a completed role looks like one that hasn't ended.
 */
const endings = { completed: '', failed: '没有完成', waiting: '等你回答' }

interface RoleHeadProps {
  rowKey: string
  role: RolePart
  /** The files that the role has changed; empty until it has ended. */
  files: readonly string[]
}

/** The header above the steps of a team role. */
export function RoleHead({ rowKey, role: { id, name, emoji, end }, files }: RoleHeadProps) {
  const [isOpen, setOpen] = useRowFold(rowKey, true)
  // The colour stays undefined if the settings no longer contain the role.
  const color = useTeamRoles().find((role) => role.id === id)?.color
  const names = files.map(fileNameOf).join('、')
  return (
    <FoldLine isOpen={isOpen} onToggle={() => setOpen(!isOpen)}>
      <RoleAvatar emoji={emoji} color={color} />
      <strong>{name}</strong>
      {end && endings[end] && <em data-end={end}>{endings[end]}</em>}
      <span title={files.join('\n')}>{names}</span>
    </FoldLine>
  )
}
