/*
 * Draws the views of a debug session as tabs, and the breakpoint list alone when no session is
 * active. The views take no props from their parent: those defined here select what they need from
 * the useDebug store. Watches are evaluated again whenever the call stack or the selected frame
 * changes, so their values follow the place at which the program is paused.
 */
import { useEffect, useRef, useState, type ReactNode } from 'react'
import { fileNameOf } from '../../../../fileTypes/fileTypes'
import { Button, IconButton } from '../../../controls/buttons/Button'
import { Tabs } from '../../../controls/layout/Tabs'
import { ListRow } from '../../../controls/lists/ListRow'
import { askForText } from '../../../controls/overlays/ask'
import { openPathInTab } from '../../tabs/openFile'
import { toggleBreakpoint, WHY_UNBOUND } from '../breakpoints'
import { DebugConsole } from '../console/DebugConsole'
import { evaluate, selectFrame } from '../debugging'
import { useDebug, useIsDebugging } from '../useDebug'

/**
 * "as const" turns the ids into a union type, from which the state in DebugViews takes its type. A
 * new view needs only an entry here.
 */
const VIEWS = [
  { id: 'variables', label: '变量', View: Variables },
  { id: 'watches', label: '监视', View: Watches },
  { id: 'stack', label: '调用堆栈', View: CallStack },
  { id: 'breakpoints', label: '断点', View: Breakpoints },
  { id: 'console', label: '控制台', View: DebugConsole },
] as const

/** The views of a running debug session. Without one, only the breakpoints are shown. */
export function DebugViews() {
  // Kept here and not in a view, so the chosen tab is still selected when another session starts
  // while the panel stays open.
  const [current, setCurrent] = useState<(typeof VIEWS)[number]['id']>('variables')
  const isActive = useIsDebugging()
  const hasBreakpoints = useDebug(({ breakpoints }) => breakpoints.length > 0)
  if (!isActive) return hasBreakpoints ? <Breakpoints /> : null
  // The assertion holds because current can only be one of the ids in VIEWS.
  const { View } = VIEWS.find(({ id }) => id === current)!
  return (
    <>
      <Tabs label="调试" choices={VIEWS} current={current} onChange={setCurrent} />
      <View />
    </>
  )
}

const Empty = ({ children }: { children: ReactNode }) => <p className="run-empty">{children}</p>
/** Returns the text for an empty view. */
const useEmptyText = (whenPaused: string, whenRunning: string) =>
  useDebug(({ state, callStack }) => {
    // Tells three cases apart: not paused, paused in a frame, and paused with no frame at all. The
    // last has its own text, since there is no code on the stack to show anything for.
    if (state !== 'paused') return whenRunning
    return callStack.length > 0 ? whenPaused : '程序空闲，正在等待计时器、网络等事件'
  })

function Variables() {
  const variables = useDebug(({ variables }) => variables)
  const nothing = useEmptyText('暂无局部变量', '程序暂停时将显示局部变量')
  if (variables.length === 0) return <Empty>{nothing}</Empty>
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

function Watches() {
  const watches = useDebug(({ watches }) => watches)
  const add = async () => {
    const expression = await askForText({ title: '输入监视表达式:' })
    // The set drops an expression that is already listed. Expressions serve as React keys and
    // remove filters by text, so each may occur only once. A cancelled or empty input adds
    // nothing.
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

/** Shows the value of an expression in the selected stack frame. */
function Watch({ expression }: { expression: string }) {
  const callStack = useDebug(({ callStack }) => callStack)
  const frameId = useDebug(({ frameId }) => frameId)
  const [value, setValue] = useState('')
  // A ref, so that counting requests doesn't render the component again.
  const newest = useRef(0)
  const refresh = () => {
    const requestId = ++newest.current
    void evaluate(expression).then((value) => {
      // Answers can arrive out of order, and only that of the latest request is shown. An empty
      // string is a valid value; only null and undefined are replaced by a text, which depends on
      // whether a frame was selected when the request was made.
      if (requestId === newest.current) setValue(value ?? (frameId ? '(无法求值)' : '(等待求值)'))
    })
  }
  // A new callStack array triggers this even if frameId stays the same. refresh must return
  // nothing, as React would take a returned value for a cleanup function.
  useEffect(refresh, [expression, callStack, frameId])
  const remove = () =>
    useDebug.setState(({ watches }) => ({ watches: watches.filter((other) => other !== expression) }))
  return (
    <ListRow label={`${expression} = ${value}`} title={value} onOpen={refresh}>
      <IconButton icon="RotateCw" size={13} label="重新求值" onClick={refresh} />
      <IconButton icon="X" size={13} label="移除" onClick={remove} />
    </ListRow>
  )
}

/**
 * Rows are keyed and compared by frame id, so recursive calls of one function stay separate rows.
 * A frame whose source has no name shows no position.
 */
function CallStack() {
  const { callStack, frameId } = useDebug()
  const nothing = useEmptyText('暂无调用堆栈', '程序暂停时将显示调用堆栈')
  if (callStack.length === 0) return <Empty>{nothing}</Empty>
  return (
    <div className="run-list">
      {callStack.map(({ id, name, source, line }) => (
        <ListRow
          key={id}
          label={name}
          detail={source.name && `${source.name}:${line}`}
          title={source.path}
          isCurrent={id === frameId}
          onOpen={() => void selectFrame(id)}
        />
      ))}
    </div>
  )
}

/**
 * isBound is undefined while no program runs, so only an explicit false marks a breakpoint as not
 * in effect. The mark's attribute is then left out rather than set to "false", which a CSS
 * selector for its presence would still match. The remove button uses the same toggle as a click
 * in the gutter.
 */
function Breakpoints() {
  const breakpoints = useDebug(({ breakpoints }) => breakpoints)
  if (breakpoints.length === 0) return <Empty>在编辑器行号区域点击添加断点</Empty>
  return (
    <div className="run-list">
      {breakpoints.map(({ filePath, line, isBound }) => (
        <ListRow
          key={`${filePath}:${line}`}
          mark={<i className="breakpoint-dot" data-unbound={isBound === false || undefined} />}
          label={fileNameOf(filePath)}
          detail={isBound === false ? `${line} 没有生效` : String(line)}
          title={isBound === false ? WHY_UNBOUND : filePath}
          onOpen={() => void openPathInTab(filePath, undefined, { line, column: 1 })}
        >
          <IconButton
            icon="X"
            size={13}
            label="移除断点"
            onClick={() => void toggleBreakpoint(filePath, line)}
          />
        </ListRow>
      ))}
    </div>
  )
}
