/*
 * Shows the debugger's store as a side panel and passes clicks on to the functions that drive a
 * session. The row at the top picks a launch configuration and starts, stops or restarts it. Below
 * it, an active session gets tabs for its data, while an idle panel shows just the breakpoints, if
 * there are some, and the quick runs. The views read the shared useDebug store, so they follow a
 * pause or a chosen frame without props. Watches are the exception in that each row also evaluates
 * its expression and keeps the result itself.
 */
import { useEffect, useState, type ReactNode } from 'react'
import { fileNameOf } from '../../../fileTypes/fileTypes'
import { askForText } from '../../controls/overlays/ask'
import { Button, IconButton } from '../../controls/buttons/Button'
import { MenuButton, MenuItem } from '../../controls/overlays/Menu'
import { Tabs } from '../../controls/layout/Tabs'
import { SideHeader } from '../layout/SideHeader'
import { openPathInTab } from '../tabs/openFile'
import { toggleBreakpoint } from './breakpoints'
import { DebugConsole } from './DebugConsole'
import { evaluate, lookAtFrame, restartDebugging, startDebugging, stopDebugging } from './debugging'
import { addConfig, openLaunchFile, pickLaunchConfig, useLaunchConfigs } from './launchConfigs'
import { QuickRuns } from './QuickRuns'
import { useDebug, useIsDebugging } from './useDebug'
import './debugging.css'

/** Starts what the folder has to run, and shows what a paused program knows. */
export function RunDebugPanel() {
  // Selects one field, so output of other kinds, such as new variables, doesn't render the whole
  // panel again. While the state is "starting" neither label is shown, and the quick runs are
  // already gone.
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

/**
 * Offers start buttons only while nothing is active, and stop and restart only while something is;
 * "starting" counts as active, so a second start can't be clicked here.
 */
function ConfigRow() {
  const { configs, selected, error } = useLaunchConfigs()
  const isActive = useIsDebugging()
  // Undefined while the list is empty: the button then shows its prompt and there is nothing to
  // start.
  const config = configs[selected]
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

/**
 * The views declared further down must stay function declarations: those are hoisted, whereas a
 * const would not be ready when this array is built. "as const" keeps the ids as literals, from
 * which the type of the current tab is derived.
 */
const VIEWS = [
  { id: 'variables', label: '变量', View: Variables },
  { id: 'watches', label: '监视', View: Watches },
  { id: 'stack', label: '调用堆栈', View: CallStack },
  { id: 'breakpoints', label: '断点', View: Breakpoints },
  { id: 'console', label: '控制台', View: DebugConsole },
] as const

function DebugViews() {
  // Kept here rather than in the tabs, so the choice survives the end of a session for as long as
  // the panel is mounted.
  const [current, setCurrent] = useState<(typeof VIEWS)[number]['id']>('variables')
  const isActive = useIsDebugging()
  const hasBreakpoints = useDebug(({ breakpoints }) => breakpoints.length > 0)
  // Stands after the hooks, which have to run in the same order at each render.
  if (!isActive) return hasBreakpoints ? <Breakpoints /> : null
  // The id is found because the state's type admits only ids from VIEWS.
  const { View } = VIEWS.find(({ id }) => id === current)!
  return (
    <>
      <Tabs label="调试" choices={VIEWS} current={current} onChange={setCurrent} />
      <View />
    </>
  )
}

const Empty = ({ children }: { children: ReactNode }) => <p className="run-empty">{children}</p>
const useIsPaused = () => useDebug(({ state }) => state === 'paused')

/**
 * An empty list has two meanings, which the state tells apart: a paused program without locals, or
 * one that isn't paused.
 */
function Variables() {
  const variables = useDebug(({ variables }) => variables)
  const isPaused = useIsPaused()
  if (variables.length === 0) return <Empty>{isPaused ? '暂无局部变量' : '程序暂停时将显示局部变量'}</Empty>
  return (
    <dl className="run-values">
      {variables.map(({ name, value, type }) => (
        <div key={name} title={`${name}: ${type} ${value}`}>
          <dt>{name}</dt>
          <dd data-type={type}>{value}</dd>
        </div>
      ))}
    </dl>
  )
}

/**
 * Edits the list in the store, so the expressions outlive this view; the values belong to the rows
 * and are evaluated again when the tab is reopened.
 */
function Watches() {
  const watches = useDebug(({ watches }) => watches)
  const add = async () => {
    const expression = await askForText({ title: '输入监视表达式:' })
    // A cancelled or empty answer adds nothing. The Set drops repeats: adding "a" to ["a", "b"]
    // leaves the list as it is. Expressions have to be unique, since they serve as React keys and
    // removal goes by the text.
    if (expression) useDebug.setState(({ watches }) => ({ watches: [...new Set([...watches, expression])] }))
  }
  return (
    <div className="run-list">
      <Button kind="quiet" icon="Plus" onClick={() => void add()}>
        添加监视
      </Button>
      {watches.length === 0 && <Empty>暂无监视表达式</Empty>}
      {watches.map((expression) => (
        <Watch key={expression} expression={expression} />
      ))}
    </div>
  )
}

/** Its value is that of the frame that is looked at. */
function Watch({ expression }: { expression: string }) {
  // Not used for the value itself, only as a dependency below: a new stack means that the program
  // has moved on, even if the frame's id is the same.
  const callStack = useDebug(({ callStack }) => callStack)
  const frameId = useDebug(({ frameId }) => frameId)
  const [value, setValue] = useState('')
  // Only null and undefined are replaced by a message, so an empty string or 0 still counts as a
  // result. With a frame the message says that evaluation failed, without one that it is waiting
  // for a pause.
  const refresh = () =>
    void evaluate(expression).then((value) => setValue(value ?? (frameId ? '(无法求值)' : '(等待求值)')))
  useEffect(refresh, [expression, callStack, frameId])
  const remove = () =>
    useDebug.setState(({ watches }) => ({ watches: watches.filter((other) => other !== expression) }))
  return (
    <div className="run-row">
      <span title={value}>
        {expression} = {value}
      </span>
      <IconButton icon="RotateCw" size={13} label="重新求值" onClick={refresh} />
      <IconButton icon="X" size={13} label="移除" onClick={remove} />
    </div>
  )
}

/**
 * A click asks lookAtFrame for another frame; the mark follows frameId in the store, not the
 * click. Frames without a source name show no location.
 */
function CallStack() {
  const { callStack, frameId } = useDebug()
  const isPaused = useIsPaused()
  if (callStack.length === 0) return <Empty>{isPaused ? '暂无调用堆栈' : '程序暂停时将显示调用堆栈'}</Empty>
  return (
    <div className="run-list">
      {callStack.map(({ id, name, source, line }) => (
        <button
          key={id}
          type="button"
          className="run-row"
          aria-current={id === frameId || undefined}
          title={source.path}
          onClick={() => void lookAtFrame(id)}
        >
          <span>{name}</span>
          {source.name && (
            <small>
              {source.name}:{line}
            </small>
          )}
        </button>
      ))}
    </div>
  )
}

/**
 * Used both as a tab and alone while idle. The hint for an empty list appears only in the tab,
 * since the idle panel leaves this view out when there are no breakpoints. Removal uses the
 * toggle, which takes away a breakpoint that exists.
 */
function Breakpoints() {
  const breakpoints = useDebug(({ breakpoints }) => breakpoints)
  if (breakpoints.length === 0) return <Empty>在编辑器行号区域点击添加断点</Empty>
  return (
    <div className="run-list">
      {breakpoints.map(({ filePath, line }) => (
        <div key={`${filePath}:${line}`} className="run-row">
          <i className="breakpoint-dot" />
          <button
            type="button"
            title={filePath}
            onClick={() => void openPathInTab(filePath, undefined, { line, column: 1 })}
          >
            <span>{fileNameOf(filePath)}</span>
            <small>{line}</small>
          </button>
          <IconButton
            icon="X"
            size={13}
            label="移除断点"
            onClick={() => void toggleBreakpoint(filePath, line)}
          />
        </div>
      ))}
    </div>
  )
}
