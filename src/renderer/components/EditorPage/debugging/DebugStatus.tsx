/*
 * Draws a status bar menu from two stores: the debug store gives the label, the launch
 * configurations give the items, and choosing an item starts it through `startDebugging`.
 */
import { Icon } from '../../../theme/Icon'
import { MenuItem } from '../../controls/overlays/Menu'
import { StatusMenu } from '../layout/StatusMenu'
import { startDebugging } from './debugging'
import { useLaunchConfigs } from './launchConfigs'
import { useDebug } from './useDebug'

/** Status bar item that names the running debug configuration and offers the others. */
export function DebugStatus() {
  // The configuration is stored when a start begins and cleared when the session ends, so its name
  // shows before the program runs.
  const running = useDebug(({ config }) => config)
  const { configs } = useLaunchConfigs()
  const title = running ? `调试中: ${running.name}` : '选择并启动调试配置'
  const label = (
    <>
      <Icon name="Bug" size={12} /> {running?.name || '调试'}
    </>
  )
  return (
    <StatusMenu label={label} title={title}>
      <h3>启动调试配置</h3>
      {configs.length === 0 && <p>无可用配置</p>}
      {configs.map((config, at) => (
        <MenuItem
          key={`${at} ${config.name}`}
          label={config.name}
          onChoose={() => void startDebugging(config)}
        />
      ))}
    </StatusMenu>
  )
}
