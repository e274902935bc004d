/*
 * Edits a folder's teams in two columns: templates and stored teams on the left, the selected
 * team's name and members on the right. The teams themselves come from the props, and each edit
 * passes a new `teams` array or active id to `onChange`. Only the id of the selected team is local
 * state. Selecting a team to edit doesn't make it the active one, which takes a separate button.
 */
import { useState } from 'react'
import { TEAM_TEMPLATES, type TaskTeam, type TeamRoleProfile } from '../../../../shared/agent/teamRoles'
import { Button, IconButton } from '../../controls/buttons/Button'
import { TextField } from '../../controls/Fields'
import { ListRow } from '../../controls/lists/ListRow'
import { askIfSure } from '../../controls/overlays/ask'
import { Dialog } from '../../controls/overlays/Dialog'
import { RoleGrid } from './RoleGrid'
import { activeTeam, type TeamConfig } from './teamConfig'
import './teamSettings.css'

interface TeamSettingsProps extends Pick<TeamConfig, 'teams' | 'activeTeamId'> {
  workspaceName?: string
  roles: readonly TeamRoleProfile[]
  /**
   * Takes only the fields that change, so the others keep their values.
   */
  onChange(change: Partial<TeamConfig>): void
  onClose(): void
}

/** Edits the teams of a folder. Changes are saved immediately. */
export function TeamSettingsDialog(props: TeamSettingsProps) {
  const { teams, activeTeamId, workspaceName = '', roles, onChange, onClose } = props
  const active = activeTeam(props)
  // Starts with the active team, else the first one. It is undefined when the folder has no teams.
  const [selectedId, select] = useState((active ?? teams[0])?.id)
  // Looked up anew on every render, because an edit replaces the team object. `selected` and
  // `active` both come from the same `teams` array, which is why they can be compared with `===`.
  const selected = teams.find(({ id }) => id === selectedId)

  const add = (team: TaskTeam) => {
    // A template that the folder already stores is only selected, so the user's changes to it
    // survive. The check also keeps ids unique, which the lookups by id and the list keys depend
    // on.
    if (teams.every(({ id }) => id !== team.id)) onChange({ teams: [...teams, team] })
    select(team.id)
  }
  // Replaces just the selected team in a new array. Position, id and the fields that aren't given
  // stay the same.
  const change = (fields: Partial<TaskTeam>) =>
    onChange({ teams: teams.map((team) => (team === selected ? { ...team, ...fields } : team)) })
  const remove = async (team: TaskTeam) => {
    // Nothing has been changed up to here, so declining leaves both the teams and the selection
    // alone.
    if (!(await askIfSure('删除团队', '删除', `确定删除团队「${team.name}」？`))) return
    const left = teams.filter((each) => each !== team)
    // Clears the active id along with its team, so it doesn't point to a team that is gone.
    // `teamForGoal` then turns to the first remaining team.
    onChange({ teams: left, activeTeamId: team === active ? null : activeTeamId })
    // Deleting a team that isn't selected keeps the current one open. After the last team is
    // deleted the id is undefined, and the right column shows its hint.
    if (team === selected) select(left[0]?.id)
  }
  // Serves templates and stored teams alike. Rows are matched by id, so a template and the
  // folder's copy of it are highlighted together.
  const rowOf = ({ id, name, roleIds }: TaskTeam) => ({
    label: name || '未命名',
    detail: `${id === activeTeamId ? '当前 · ' : ''}${roleIds.length} 个成员`,
    isCurrent: id === selected?.id,
  })
  return (
    <Dialog
      title={`设置团队 ${workspaceName}`}
      className="team-settings"
      width={860}
      onClose={onClose}
      footer={
        <>
          <span>
            共 {teams.length} 个团队，当前成员 {active?.roleIds.length ?? 0} 人
          </span>
          <Button kind="primary" data-first-focus onClick={onClose}>
            完成
          </Button>
        </>
      }
    >
      <div className="team-columns">
        <nav>
          <h3>预置团队模板</h3>
          {TEAM_TEMPLATES.map(({ id, name, description, roleIds }) => (
            <ListRow
              key={id}
              {...rowOf({ id, name, roleIds })}
              title={description}
              onOpen={() => add({ id, name, roleIds })}
            />
          ))}
          <h3>我的任务团队</h3>
          {teams.length === 0 && <p>还没有团队，先新建一个</p>}
          {teams.map((team) => (
            <ListRow key={team.id} {...rowOf(team)} onOpen={() => select(team.id)}>
              <IconButton
                icon="Trash2"
                size={13}
                label={`删除团队 ${team.name}`}
                onClick={() => void remove(team)}
              />
            </ListRow>
          ))}
          <Button
            kind="quiet"
            icon="Plus"
            onClick={() => add({ id: `team-${Date.now()}`, name: `新团队 ${teams.length + 1}`, roleIds: [] })}
          >
            新建团队
          </Button>
        </nav>
        {selected ? (
          <section>
            <div className="team-name">
              <TextField
                value={selected.name}
                placeholder="团队名称"
                aria-label="团队名称"
                maxLength={50}
                onChange={(name) => change({ name })}
              />
              <Button
                icon={selected === active ? 'Check' : undefined}
                disabled={selected === active}
                onClick={() => onChange({ activeTeamId: selected.id })}
              >
                {selected === active ? '当前团队' : '设为当前'}
              </Button>
            </div>
            <p>成员来自固定角色库，不能新增、编辑或删除；勾选即可组队</p>
            <RoleGrid roles={roles} picked={selected.roleIds} onChange={(roleIds) => change({ roleIds })} />
          </section>
        ) : (
          <section>
            <p>在左侧选择或新建一个团队</p>
          </section>
        )}
      </div>
    </Dialog>
  )
}
