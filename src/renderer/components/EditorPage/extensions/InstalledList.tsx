/*
 * Lists the installed extensions, or points to the marketplace if there are none. Each row reads
 * its own enabled state from the settings, so its switch and label follow a change made elsewhere
 * too.
 */
import type { InstalledExtension } from '../../../../shared/hostApi/extension'
import { Switch } from '../../controls/Fields'
import { EmptyState } from '../../controls/lists/EmptyState'
import { setExtensionEnabled, useIsEnabled } from './enabled'
import { ExtensionRow } from './ExtensionRow'

export function InstalledList({ extensions }: { extensions: InstalledExtension[] }) {
  if (extensions.length === 0)
    return <EmptyState icon="Puzzle" title="还没有安装扩展" hint="在扩展市场中搜索并安装你需要的扩展" />
  return (
    <ul className="extension-rows">
      {extensions.map((extension) => (
        <InstalledRow key={extension.id} extension={extension} />
      ))}
    </ul>
  )
}

function InstalledRow({ extension }: { extension: InstalledExtension }) {
  const { id, displayName, hasFileIcons } = extension
  // Must stay above the early return, since React needs the same hooks at every render.
  const isEnabled = useIsEnabled(id)
  // Without file icons there is nothing to enable, so the row has no switch, but it can still be
  // uninstalled.
  if (!hasFileIcons) return <ExtensionRow extension={extension} isDisabled details="在这里不起作用" />
  return (
    <ExtensionRow extension={extension} isDisabled={!isEnabled} details={isEnabled ? '已启用' : '已禁用'}>
      <Switch
        isOn={isEnabled}
        label={`启用 ${displayName}`}
        title={isEnabled ? '禁用扩展' : '启用扩展'}
        onChange={(isOn) => void setExtensionEnabled(id, isOn)}
      />
    </ExtensionRow>
  )
}
