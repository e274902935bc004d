/*
 * Joins the search, the choice of registry, the market results and the installed plugins on one
 * page. One query serves both lists: it filters the installed plugins at once and searches the
 * market after a pause. `usePlugins` is called only here and its result is shared, so a package
 * installed from the market also appears among the installed plugins.
 */
import { useState } from 'react'
import { deployment } from '../../../shared/deployment'
import { getSetting, setSetting } from '../../storage/settingsDb'
import { IconButton } from '../controls/buttons/Button'
import { TextField } from '../controls/Fields'
import { Notice } from '../controls/Notice'
import { Page } from '../controls/layout/Page'
import { Market } from './Market'
import { Installed } from './Installed'
import { usePlugins } from './usePlugins'
import './plugins.css'

const REGISTRY = 'pluginRegistry'

/** The page for finding, installing and enabling plugins. */
export function PluginsPage() {
  const plugins = usePlugins()
  const [query, setQuery] = useState('')
  // `??` keeps a saved empty text, which means that npm uses its own settings; with `||` a cleared
  // field would get the default address again on the next visit.
  const [registry, setRegistry] = useState(() => getSetting(REGISTRY) ?? deployment.pluginRegistryUrl)
  const changeRegistry = (address: string) => {
    setRegistry(address)
    setSetting(REGISTRY, address)
  }
  // A successful installation clears the query, which closes the market results and shows all
  // installed plugins. After a failure or a refusal the query stays, so the user can try again.
  const install = async (name: string) => {
    if (await plugins.install(name, registry)) setQuery('')
  }
  return (
    <Page className="plugins" title="插件管理">
      <div className="page-tools">
        <TextField
          type="search"
          aria-label="搜索插件"
          placeholder="搜索已安装插件或从 npm 市场搜索…"
          value={query}
          onChange={setQuery}
        />
        <TextField
          className="field plugins-registry"
          aria-label="Registry"
          placeholder="Registry"
          title="从哪个 npm registry 搜索和安装；留空时使用 npm 自己的设置"
          spellCheck={false}
          value={registry}
          onChange={changeRegistry}
        />
        <IconButton icon="RefreshCw" size={14} label="刷新" onClick={plugins.reload} />
      </div>
      {plugins.error && <Notice isError text={plugins.error} />}
      <Market query={query} registry={registry} plugins={plugins} onInstall={install} />
      <Installed query={query.trim()} plugins={plugins} />
    </Page>
  )
}
