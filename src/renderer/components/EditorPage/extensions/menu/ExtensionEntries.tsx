/*
 * Lists the menu entries that enabled extensions contribute for an explorer entry, if their when
 * clause holds for it. itemsFor asks the host, filters and sorts; the component draws the outcome
 * below a separator, or nothing while waiting or if none remain. The entries only explain why they
 * can't run.
 */
import type { ExtensionMenuItem } from '../../../../../shared/hostApi/extension'
import { MenuItem } from '../../../controls/overlays/Menu'
import { isExtensionEnabled } from '../enabled'
import { useAsyncResult } from '../useAsyncResult'
import { evaluateWhenClause, explorerContext, type ExplorerEntry } from './whenClause'

/** Menu entries that enabled extensions add for an entry of the explorer. */
export function ExtensionEntries({ entry }: { entry: ExplorerEntry }) {
  const items = useAsyncResult(`${entry.kind} ${entry.path}`, () => itemsFor(entry)) ?? []
  if (items.length === 0) return null
  return (
    <>
      <hr />
      {items.map(({ command, title, extensionId }, at) => (
        <MenuItem
          key={at}
          label={title || command}
          unavailable={`来自扩展 ${extensionId}。本程序不运行扩展的代码，所以不能执行。`}
        />
      ))}
    </>
  )
}

/** Sorts after the groups that extensions name. */
const LAST_GROUP = 'zzz_custom'

async function itemsFor(entry: ExplorerEntry): Promise<ExtensionMenuItem[]> {
  // A failed request counts as no contributions, so the rest of the menu isn't affected.
  const items = await hostApi.extension.getMenuContributions('explorer/context').catch(() => [])
  const context = explorerContext(entry)
  // Only groups are compared. The sort is stable, so entries of one group keep the host's order.
  return items
    .filter(({ extensionId, when }) => isExtensionEnabled(extensionId) && evaluateWhenClause(when, context))
    .toSorted((a, b) => (a.group ?? LAST_GROUP).localeCompare(b.group ?? LAST_GROUP))
}
