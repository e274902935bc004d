/*
 * Shows the installed extensions and the marketplace as two tabs, drawing only the current one's
 * list. The marketplace's query and results live in a shared store, so they outlast a change of
 * tab.
 */
import { useEffect, useState } from 'react'
import { TextField } from '../../controls/Fields'
import { Tabs } from '../../controls/layout/Tabs'
import { EFFECT_OF_EXTENSIONS } from './facts'
import { InstalledList } from './InstalledList'
import { MarketList } from './market/MarketList'
import { useInstalledExtensions } from './useExtensions'
import { changeQuery, searchMarket, useMarket } from './market/useMarket'
import './extensions.css'

/** The side bar's view of the editor's extensions: the installed ones, and those of the marketplace. */
export function ExtensionsPanel() {
  // Also the key of the list's container, so each tab gets a fresh element that isn't scrolled
  // yet.
  const [tab, setTab] = useState<'installed' | 'marketplace'>('installed')
  // While this is undefined, the tab counts 0 and the list stays blank instead of saying that
  // nothing is installed.
  const installed = useInstalledExtensions()
  useEffect(() => void searchMarket(), []) // loads the marketplace before the user opens its tab
  return (
    <div className="extensions">
      <header>
        <Tabs
          label="扩展"
          choices={[
            { id: 'installed', label: `已安装 (${installed?.length ?? 0})` },
            { id: 'marketplace', label: '扩展市场' },
          ]}
          current={tab}
          onChange={setTab}
        />
        {tab === 'marketplace' && <Query />}
        {tab === 'marketplace' && <p>{EFFECT_OF_EXTENSIONS}</p>}
      </header>
      <div key={tab} className="extensions-list">
        {tab === 'marketplace' ? <MarketList /> : installed && <InstalledList extensions={installed} />}
      </div>
    </div>
  )
}

/**
 * The text changes in the store at once, but each change restarts the wait before the search.
 */
function Query() {
  const query = useMarket(({ query }) => query)
  return (
    <TextField
      type="search"
      aria-label="搜索扩展"
      placeholder="搜索扩展..."
      spellCheck={false}
      value={query}
      onChange={changeQuery}
    />
  )
}
