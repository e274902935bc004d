import { Button } from '../../controls/buttons/Button'
import { keepChanges, rereadTab } from './rereadTab'
import { useActiveTab } from './useTabs'

/** Asks which version to keep when a file has been changed both on disk and in its tab. */
export function OutdatedNotice() {
  const tab = useActiveTab()
  if (!tab?.isOutdated) return null
  return (
    <div className="outdated-notice" role="status">
      <span>「{tab.name}」在磁盘上也被更改了，这里还有未保存的改动。</span>
      <Button onClick={() => void rereadTab(tab.id, { discardChanges: true })}>载入磁盘上的</Button>
      <Button onClick={() => void keepChanges(tab.id)}>保留这里的</Button>
    </div>
  )
}
