/*
 * Lists the installed plugins that match the search, with their status, their tools and buttons to
 * change them. The data and the actions come from the same `Plugins` object, which is handed on to
 * each row. A click runs an action there, the action reads the list again, and the rows are drawn
 * with the new status, so no state is kept here.
 */
import { Icon } from '../../theme/Icon'
import { Button } from '../controls/buttons/Button'
import { EmptyState } from '../controls/lists/EmptyState'
import { Spinner } from '../controls/Spinner'
import { matches, type ShownPlugin } from './readPlugin'
import type { Plugins } from './usePlugins'

interface InstalledProps {
  query: string
  plugins: Plugins
}

/** The installed plugins that match the search. */
export function Installed({ query, plugins }: InstalledProps) {
  // An empty query keeps every plugin, because every text includes "".
  const shown = plugins.plugins.filter((plugin) => matches(plugin, query))
  // The number counts the matches, not all installed plugins. The spinner replaces the rows on the
  // first load and on `reload`, but not after an action in a row, which leaves `isLoading` alone.
  return (
    <section>
      <h2>
        已安装 <data>{shown.length}</data>
      </h2>
      {plugins.isLoading ? (
        <p className="plugins-line">
          <Spinner /> 加载中...
        </p>
      ) : shown.length === 0 ? (
        <EmptyState
          title={query ? '未找到匹配的插件' : '还没有安装插件'}
          hint={query ? '尝试使用其他关键词搜索' : '在上方搜索 npm 市场，找到后点击安装即可'}
        />
      ) : (
        <ul className="plugins-rows">
          {shown.map((plugin) => (
            <PluginRow key={plugin.id} plugin={plugin} actions={plugins} />
          ))}
        </ul>
      )}
    </section>
  )
}

/**
 * The `Record` type makes the compiler demand a name for each status that is added.
 */
const statusNames: Record<ShownPlugin['status'], string> = {
  activated: '已激活',
  installed: '已安装',
  deactivated: '已停用',
  error: '错误',
}

interface PluginRowProps {
  plugin: ShownPlugin
  actions: Plugins
}

function PluginRow({ plugin, actions }: PluginRowProps) {
  const { id, name, version, description, author, categories, tools, status, error } = plugin
  // Only an activated plugin can be deactivated; the other three states offer activation, which is
  // called a retry after an error. Empty authors are filtered out, so that no separator is left
  // without text.
  return (
    <li>
      <Icon name="Puzzle" size={18} />
      <div>
        <h3>
          {name}
          {version && <small>v{version}</small>}
        </h3>
        {description && <p>{description}</p>}
        <small>
          <i data-status={status}>{statusNames[status]}</i>
          {status === 'error' && error && `：${error}`}
          {[author, ...categories].filter(Boolean).map((text) => ` · ${text}`)}
        </small>
        {tools.length > 0 && (
          <small>
            注册的工具：
            {tools.map((tool) => (
              <code key={tool.name} title={tool.description}>
                {tool.name}
              </code>
            ))}
          </small>
        )}
      </div>
      {status === 'activated' ? (
        <Button isDanger onClick={() => void actions.deactivate(id)}>
          停用
        </Button>
      ) : (
        <Button kind="primary" onClick={() => void actions.activate(id)}>
          {status === 'error' ? '重试' : '激活'}
        </Button>
      )}
      <Button onClick={() => void actions.uninstall(id)}>卸载</Button>
    </li>
  )
}
