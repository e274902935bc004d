import { Button } from '../../controls/buttons/Button'
import { resolveConflict } from './saveTab'
import { useActiveTab } from './useTabs'

/** Tells that a file has been changed both on disk and in its tab, and offers to choose between the two texts. */
export function OutdatedNotice() {
  const tab = useActiveTab()
  if (!tab?.isOutdated) return null
  return (
    <div className="outdated-notice" role="status">
      <span>「{tab.name}」在磁盘上也被更改了，这里还有未保存的改动。</span>
      <Button onClick={() => void resolveConflict(tab)}>比较两份并选择</Button>
    </div>
  )
}
