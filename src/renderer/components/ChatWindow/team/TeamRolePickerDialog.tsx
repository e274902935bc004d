/*
 * Lets the user pick who works on one task: either a whole preset or individually ticked roles.
 * Both selections live in local state and nothing is stored. Confirming hands over the role ids,
 * and the individual selection takes precedence over the preset.
 */
import { useState } from 'react'
import type { TaskTeam, TeamRoleProfile } from '../../../../shared/agent/teamRoles'
import { Button } from '../../controls/buttons/Button'
import { Dialog } from '../../controls/overlays/Dialog'
import { RoleGrid } from './RoleGrid'
import { offeredTeams, type TeamConfig } from './teamConfig'
import './teamPicker.css'

interface RolePickerProps extends Pick<TeamConfig, 'teams' | 'activeTeamId'> {
  /** The task for the roles. */
  taskText: string
  /**
   * The roles to choose from, also used to turn ids into names.
   */
  roles: readonly TeamRoleProfile[]
  /**
   * Receives the individual selection if it contains at least one role, otherwise the roles of the
   * preset.
   */
  onConfirm(roleIds: readonly string[]): void
  onCancel(): void
}

/**
 * How many members a preset's button names before it gives only the total.
 */
const NAMED_ROLES = 3

/** Selects the roles for a single task. */
export function TeamRolePickerDialog(props: RolePickerProps) {
  const { taskText, roles, teams, activeTeamId, onConfirm, onCancel } = props
  const presets = offeredTeams(teams)
  // The active team is missing from the presets if it has no roles, so the first preset takes its
  // place. The initializer runs only on mount, so later configuration changes don't move the
  // selection.
  const [preset, setPreset] = useState(() => presets.find(({ id }) => id === activeTeamId) ?? presets[0]!)
  /** The roles that the user has selected individually, in place of a team. */
  const [own, setOwn] = useState<readonly string[]>()
  // A role that isn't in the list is shown by its id.
  const nameOf = (id: string) => roles.find((role) => role.id === id)?.name ?? id
  // Five roles A to E give "A · B · C 等 5 人", while three give just "A · B · C".
  const membersOf = ({ roleIds }: TaskTeam) => {
    const names = roleIds.slice(0, NAMED_ROLES).map(nameOf).join(' · ')
    return roleIds.length > NAMED_ROLES ? `${names} 等 ${roleIds.length} 人` : names
  }
  return (
    <Dialog
      title="选择团队"
      className="team-picker"
      width={640}
      onClose={onCancel}
      footer={
        <>
          <span>
            {own ? `已选 ${own.length} 个角色` : `${preset.name} · ${preset.roleIds.length} 个角色`}
          </span>
          <Button onClick={onCancel}>取消</Button>
          <Button kind="primary" onClick={() => onConfirm(own?.length ? own : preset.roleIds)}>
            用「{preset.name}」执行
          </Button>
        </>
      }
    >
      <p className="team-task" title={taskText}>
        <span>任务</span>
        {taskText}
      </p>
      <h3>
        团队模板 <small>点击即可切换，无需手动创建</small>
      </h3>
      <div className="team-presets">
        {presets.map((each) => (
          <button
            key={each.id}
            type="button"
            aria-pressed={each.id === preset.id}
            title={each.description}
            onClick={() => {
              // Stores the team object itself, so the footer and the confirm button can use its
              // name and roles without another lookup.
              setPreset(each)
              // An individual selection would otherwise still win on confirming, and the newly
              // clicked preset would have no effect.
              setOwn(undefined)
            }}
          >
            {each.name || '未命名'}
            <small>{membersOf(each)}</small>
          </button>
        ))}
      </div>
      <label className="team-own">
        <input
          type="checkbox"
          checked={own !== undefined}
          onChange={({ target }) => setOwn(target.checked ? preset.roleIds : undefined)}
        />
        自定义角色（可选，手动勾选成员）
      </label>
      {own && <RoleGrid roles={roles} picked={own} onChange={setOwn} />}
    </Dialog>
  )
}
