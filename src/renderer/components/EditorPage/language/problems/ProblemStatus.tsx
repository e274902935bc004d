import { Icon } from '../../../../theme/Icon'
import { Button } from '../../../controls/buttons/Button'
import { showBottomTab } from '../../layout/useLayout'
import { useProblemCount } from './problems'

/** Shows the number of problems in the status bar, and opens their panel on click. */
export function ProblemStatus() {
  const count = useProblemCount()
  const title = count > 0 ? `${count} 个问题 — 点击查看` : '无问题'
  return (
    <Button
      kind="quiet"
      className="status-item status-problems"
      title={title}
      data-has-problems={count > 0 || undefined}
      onClick={() => showBottomTab('problems')}
    >
      <Icon name="XCircle" size={12} />
      {count}
    </Button>
  )
}
