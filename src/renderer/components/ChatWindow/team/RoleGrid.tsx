import type { TeamRoleProfile } from '../../../../shared/agent/teamRoles'
import { RoleAvatar } from './RoleAvatar'

interface RoleGridProps {
  roles: readonly TeamRoleProfile[]
  picked: readonly string[]
  /** Receives the ids in the order in which they were picked, which is the working order. */
  onChange(picked: string[]): void
}

/** Selects the roles of a team. */
export function RoleGrid({ roles, picked, onChange }: RoleGridProps) {
  const toggle = (id: string) =>
    onChange(picked.includes(id) ? picked.filter((each) => each !== id) : [...picked, id])
  return (
    <div className="role-grid">
      {roles.map(({ id, emoji, color, name, description }) => (
        <button key={id} type="button" aria-pressed={picked.includes(id)} onClick={() => toggle(id)}>
          <RoleAvatar emoji={emoji} color={color} />
          <span>
            {name}
            <small>{description}</small>
          </span>
        </button>
      ))}
    </div>
  )
}
