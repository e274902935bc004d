/*
 * Shows what the registry search found, with a button to install or update each package.
 * `useMarket` turns the query and the registry into one state, and each state has its own display.
 * Every result is compared with the installed plugins to choose the button's text. The
 * installation itself is left to the page through `onInstall`.
 */
import type { NpmPackageInfo } from '../../../shared/hostApi/plugin'
import { Icon } from '../../theme/Icon'
import { Button } from '../controls/buttons/Button'
import { Notice } from '../controls/Notice'
import { useMarket } from './useMarket'
import type { ShownPlugin } from './readPlugin'
import type { Plugins } from './usePlugins'

interface MarketProps {
  query: string
  registry: string
  plugins: Plugins
  onInstall(packageName: string): void
}

/** The search results of the registry. */
export function Market({ query, registry, plugins, onInstall }: MarketProps) {
  const market = useMarket(query, registry)
  // The order of these returns matters to the compiler: `results` can only be read once the three
  // other states are ruled out.
  if (market.state === 'idle') return null
  if (market.state === 'searching') return <p className="plugins-line">搜索中…</p>
  if (market.state === 'failed') return <Notice isError text={market.error} />
  if (market.results.length === 0) return <p className="plugins-line">未找到匹配的 npm 插件。</p>
  return (
    <section>
      <h2>市场结果</h2>
      <ul className="plugins-rows">
        {market.results.map((found) => (
          <Offer
            key={found.name}
            {...found}
            installed={plugins.plugins.find((each) => [each.name, each.packageName].includes(found.name))}
            isInstalling={plugins.isInstalling}
            onInstall={() => onInstall(found.name)}
          />
        ))}
      </ul>
    </section>
  )
}

interface OfferProps extends NpmPackageInfo {
  /**
   * The plugin whose own name or npm package name equals the name of this offer; the two names can
   * differ.
   */
  installed: ShownPlugin | undefined
  isInstalling: boolean
  onInstall(): void
}

function Offer(offer: OfferProps) {
  const { name, version, description, publisher, keywords, installed, isInstalling, onInstall } = offer
  // Versions are compared as text: with 1.0.0 installed and 1.1.0 found, an update is offered. If
  // the installed package version is unknown, the plugin counts as current and the button is
  // disabled.
  const isNewest = installed && (!installed.packageVersion || installed.packageVersion === version)
  // `isInstalling` is shared by all offers, so one running installation disables every button
  // here.
  return (
    <li>
      <Icon name="Package" size={18} />
      <div>
        <h3>
          <code>{name}</code>
          {version && <small>v{version}</small>}
        </h3>
        <p>{description || '暂无描述'}</p>
        <small>{[publisher, keywords.slice(0, 4).join(', ')].filter(Boolean).join(' · ')}</small>
      </div>
      <Button
        kind={isNewest || isInstalling ? 'plain' : 'primary'}
        icon={isNewest ? 'Check' : undefined}
        disabled={isNewest || isInstalling}
        title={
          installed && !isNewest ? `已安装 v${installed.packageVersion}；新版本在重启程序后运行` : undefined
        }
        onClick={onInstall}
      >
        {isNewest ? '已安装' : isInstalling ? '安装中…' : installed ? '更新' : '安装'}
      </Button>
    </li>
  )
}
