/*
 * Puts together the side bar for running and debugging: a header with the state, the row for
 * choosing and starting a configuration, the debug views and the quick runs. The parts share no
 * props and meet in the useDebug and useLaunchConfigs stores, so each changes by itself when a
 * session starts or ends.
 */
import { IconButton } from '../../../controls/buttons/Button'
import { MenuButton, MenuItem } from '../../../controls/overlays/Menu'
import { SideHeader } from '../../layout/SideHeader'
import { restartDebugging, startDebugging, stopDebugging } from '../debugging'
import { addConfig, openLaunchFile, pickLaunchConfig, useLaunchConfigs } from '../launchConfigs'
import { useDebug, useIsDebugging } from '../useDebug'
import { DebugViews } from './DebugViews'
import { QuickRuns } from './QuickRuns'
import './runPanel.css'

/** The side bar's view for running and debugging. */
export function RunDebugPanel() {
  // "starting" has no label in the header, but it already counts as debugging: the stop button is
  // shown and the quick runs are hidden.
  const state = useDebug(({ state }) => state)
  return (
    <>
      <SideHeader title="运行和调试">
        {state === 'running' && <small className="run-running">● 运行中</small>}
        {state === 'paused' && <small className="run-paused">⏸ 暂停</small>}
      </SideHeader>
      <div className="run-panel">
        <ConfigRow />
        <DebugViews />
        {state === 'idle' && <QuickRuns />}
      </div>
    </>
  )
}

function ConfigRow() {
  const { configs, selected, error } = useLaunchConfigs()
  const isActive = useIsDebugging()
  // Undefined if the list is empty. The menu button then shows its placeholder and there is
  // nothing to start.
  const config = configs[selected]
  // The index is part of the key because names in launch.json may repeat.
  const menu = (
    <>
      {configs.length === 0 && <p>暂无配置，点击下方添加</p>}
      {configs.map(({ name, type }, index) => (
        <MenuItem
          key={`${index} ${name}`}
          label={name}
          value={type}
          isCurrent={index === selected}
          onChoose={() => pickLaunchConfig(index)}
        />
      ))}
      <hr />
      <MenuItem icon="Plus" label="添加配置..." onChoose={() => void addConfig()} />
      <MenuItem icon="FileJson" label="打开 launch.json" onChoose={() => void openLaunchFile()} />
    </>
  )
  // Starting and stopping exclude each other through isActive. Running without debugging passes a
  // copy with inspect set to false, so the stored configuration stays as it is. The menu remains
  // usable during a session, where a choice only changes the selection.
  return (
    <div className="run-config">
      <MenuButton menu={menu}>{config?.name ?? '选择配置...'}</MenuButton>
      {config && !isActive && (
        <>
          <IconButton icon="Play" label="启动调试 (F5)" onClick={() => void startDebugging(config)} />
          <IconButton
            icon="FastForward"
            label="不调试直接运行 (Ctrl+F5)"
            onClick={() => void startDebugging({ ...config, inspect: false })}
          />
        </>
      )}
      {isActive && (
        <>
          <IconButton icon="Square" label="停止调试 (Shift+F5)" onClick={() => void stopDebugging()} />
          <IconButton
            icon="RotateCw"
            label="重启调试 (Ctrl+Shift+F5)"
            onClick={() => void restartDebugging()}
          />
        </>
      )}
      {error && <p role="alert">{error}</p>}
    </div>
  )
}
