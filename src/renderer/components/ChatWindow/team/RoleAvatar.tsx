import type { CSSProperties } from 'react'
import type { TeamRoleProfile } from '../../../../shared/agent/teamRoles'
import './roles.css'

/** Adds the joiner that some emojis need between their two parts. */
const joined = (emoji: string) =>
  emoji.replace(/(\p{Extended_Pictographic})(?=\p{Extended_Pictographic})/gu, '$1\u{200D}')

export function RoleAvatar({ emoji, color }: Pick<TeamRoleProfile, 'emoji'> & { color?: string }) {
  const style = { '--role': color || undefined } as CSSProperties
  return (
    <i className="role-avatar" style={style} aria-hidden>
      {joined(emoji)}
    </i>
  )
}
