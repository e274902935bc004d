import type { TeamRoleProfile } from '../../../../shared/agent/teamRoles'
import { RoleAvatar } from './RoleAvatar'

interface RoleGridProps {
  roles: readonly TeamRoleProfile[]
  picked: readonly string[]
  /** In the order of picking: so they work, one after another. */
  onChange(picked: string[]): void
}

/** Puts roles together to a team. */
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
