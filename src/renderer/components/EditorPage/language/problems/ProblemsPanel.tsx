/*
 * Lists the problems of the open files, then the reasons why language servers aren't running, then
 * the folder's trust. The rows come from the useProblems store, and a click on one activates its
 * tab and reveals the place in it. The lines below carry a button each, to start failed servers
 * again or to change the trust.
 */
import type { ReactNode } from 'react'
import { Icon } from '../../../../theme/Icon'
import type { IconName } from '../../../../theme/icons'
import { Button } from '../../../controls/buttons/Button'
import { folderPath } from '../../folder/useFolder'
import { revealPlace } from '../../tabs/places'
import { useTabs } from '../../tabs/useTabs'
import { retryFailedServers } from '../connectLanguageServers'
import { useServerProblems } from '../../../LanguageClient/servers'
import { setTrust } from '../../../../storage/folderTrust'
import { useTrust } from '../../folder/trust'
import { useProblems, type Problem } from './problems'
import './problems.css'

/** A longer list would make the page slow. */
const MAX_SHOWN = 500

/**
 * The Record type makes the compiler demand an icon for each severity.
 */
const icons: Record<Problem['severity'], IconName> = {
  error: 'XCircle',
  warning: 'AlertTriangle',
  info: 'Info',
}

export function ProblemsPanel() {
  const { problems } = useProblems()
  const isTrusted = useTrust()
  // An untrusted folder has no running checks, so an empty list proves nothing there and the
  // message about no problems is left out. With 620 problems, 500 rows appear and the line after
  // them counts the other 120.
  return (
    <div className="problems">
      {problems.slice(0, MAX_SHOWN).map((problem, index) => (
        <ProblemRow key={index} {...problem} />
      ))}
      {problems.length > MAX_SHOWN && (
        <p className="problems-none">还有 {problems.length - MAX_SHOWN} 个问题未列出</p>
      )}
      {isTrusted && problems.length === 0 && <p className="problems-none">没有检测到问题</p>}
      <ServerProblems />
      <TrustLine isTrusted={isTrusted} />
    </div>
  )
}

function ProblemRow({ tabId, name, line, column, message, severity }: Problem) {
  const show = () => {
    useTabs.setState({ activeTabId: tabId })
    revealPlace(tabId, { line, column })
  }
  return (
    <button type="button" className="problem" title={message} data-severity={severity} onClick={show}>
      <Icon name={icons[severity]} size={14} />
      <span>{message}</span>
      <small>
        {name}:{line}:{column}
      </small>
    </button>
  )
}

/** Explains why a language server isn't running. */
function ServerProblems() {
  // Each reason has its own button, but a click on one retries all documents without a session.
  const problems = Object.values(useServerProblems())
  return problems.map((problem) => (
    <Line key={problem} text={problem} action="再试一次" onAct={retryFailedServers} />
  ))
}

/** Lets the user trust the folder, or withdraw that. */
function TrustLine({ isTrusted = false }) {
  // Needs an open folder. Sets the opposite of the state shown, where an undefined trust counts as
  // untrusted.
  const change = () => void setTrust(folderPath()!, !isTrusted)
  return isTrusted ? (
    <Line text="已信任此文件夹" action="不再信任" onAct={change} />
  ) : (
    <Line text="还没有信任此文件夹，查错、补全和跳转没有开启" action="信任此文件夹" onAct={change} />
  )
}

interface LineProps {
  text: ReactNode
  action: string
  onAct(): void
}

const Line = ({ text, action, onAct }: LineProps) => (
  <p className="problems-line">
    {text}
    <Button kind="quiet" onClick={onAct}>
      {action}
    </Button>
  </p>
)
