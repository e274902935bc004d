/*
 * Shows the switch, the team choices and the members of the current team. It reads the
 * configuration from the shared store and writes to it directly through `changeTeamConfig` and
 * `chooseTeam`. Whatever needs the surrounding component, such as closing the popover or opening a
 * dialog, goes through the callbacks.
 */
import type { TaskTeam } from '../../../../shared/agent/teamRoles'
import { Button } from '../../controls/buttons/Button'
import { Switch } from '../../controls/Fields'
import { RoleAvatar } from './RoleAvatar'
import {
  activeTeam,
  changeTeamConfig,
  chooseTeam,
  offeredTeams,
  teamForGoal,
  useTeamConfig,
} from './teamConfig'
import { useTeamRoles } from './teamRunSettings'
import './teamPopover.css'

interface TeamPopoverProps {
  /**
   * Without a folder, the choices are kept in memory and are not written to a file.
   */
  folder?: string
  /** Whether the composer contains a message that can be sent. */
  canSend: boolean
  /**
   * Called after a team was chosen while the switch is on.
   */
  onChosen(): void
  onPickRoles(): void
  onManage(): void
}

/** Turns the folder's team on and off, and selects another one. */
export function TeamPopover({ folder, canSend, onChosen, onPickRoles, onManage }: TeamPopoverProps) {
  const config = useTeamConfig(folder)
  const { teams, enabled } = config
  // When enabled, this is the team that the next task would get, which may be a template that the
  // folder hasn't stored. When disabled, it is only the team that was explicitly activated. With
  // no stored teams, for example, the first template is shown as pressed when enabled, and the
  // hint appears instead of members when disabled.
  const active = enabled ? teamForGoal(config) : activeTeam(config)
  return (
    <>
      <label
        className="team-switch"
        title={enabled ? '已开启：发送任务时自动选配当前团队执行' : '已关闭：发送任务时将退回单 agent 执行'}
      >
        团队设置
        <Switch isOn={enabled} onChange={(enabled) => changeTeamConfig(folder, { enabled })} />
      </label>
      {!enabled && <p>已停用：发送任务时将退回单 agent 执行</p>}
      <h3>团队模板（点击即切换）</h3>
      <div className="team-choices">
        {offeredTeams(teams).map((team) => (
          <button
            key={team.id}
            type="button"
            title={team.description ?? team.name}
            aria-pressed={enabled && team.id === active?.id}
            onClick={() => {
              // Stores a copy of the team in the configuration, replacing one with the same id,
              // but doesn't turn the switch on.
              chooseTeam(folder, team)
              if (enabled) onChosen() // when the team is off, the user still has to turn it on
            }}
          >
            {team.name || '未命名'}
          </button>
        ))}
      </div>
      <h3>当前团队成员</h3>
      {active ? <Members team={active} /> : <p>打开开关，再点击上方的团队模板。</p>}
      <footer>
        <Button
          kind="quiet"
          disabled={!canSend}
          title="为输入框里的目标选好角色，马上执行"
          onClick={onPickRoles}
        >
          选角色并发送
        </Button>
        <Button kind="quiet" icon="Settings2" onClick={onManage}>
          管理团队
        </Button>
      </footer>
    </>
  )
}

/** The folder's file may contain roles that only exist on another machine. */
const unknownRole = (id: string) => ({ name: id, emoji: '', color: '', description: '不在角色库里' })

/**
 * Keeps the order of `roleIds`. An id without a known role is shown as its own name, so the list
 * agrees with the count above it.
 */
function Members({ team: { name, roleIds } }: { team: TaskTeam }) {
  const roles = useTeamRoles()
  return (
    <>
      <p>
        {name} · {roleIds.length} 人
      </p>
      <ul>
        {roleIds.map((id) => {
          const role = roles.find((role) => role.id === id) ?? unknownRole(id)
          return (
            <li key={id}>
              <RoleAvatar {...role} />
              {role.name}
              <small>{role.description}</small>
            </li>
          )
        })}
      </ul>
    </>
  )
}
