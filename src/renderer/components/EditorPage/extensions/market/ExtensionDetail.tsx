/*
 * Shows one extension in full, drawing on the gallery's answer, the market list and the installed
 * copy. ExtensionDetail chooses among them; Header can draw either kind of data, while Texts and
 * Facts need the gallery's and are left out without it. The readme or changelog is requested
 * separately, when its tab is current.
 */
import { useState, type ReactNode } from 'react'
import type { GalleryExtension, InstalledExtension } from '../../../../../shared/hostApi/extension'
import { shortCount } from '../../../../../shared/text/shortCount'
import { Icon } from '../../../../theme/Icon'
import { Badge } from '../../../controls/Badge'
import { EmptyState } from '../../../controls/lists/EmptyState'
import { Notice } from '../../../controls/Notice'
import { Spinner } from '../../../controls/Spinner'
import { Tabs } from '../../../controls/layout/Tabs'
import { StreamingMarkdown } from '../../../Markdown/StreamingMarkdown'
import { isSameId } from '../enabled'
import { EFFECT_OF_EXTENSIONS, ExtensionIcon, Stars } from '../facts'
import { findExtension, readExtensionText } from './gallery'
import { InstallButton } from '../InstallButton'
import { useAsyncResult } from '../useAsyncResult'
import { useInstalledExtension, useInstalledExtensions } from '../useExtensions'
import { useMarket } from './useMarket'
import './extensionDetail.css'

/**
 * The details of an extension from the gallery. If the gallery
 * doesn't have it, the installed extension's own data is shown.
 */
export function ExtensionDetail({ id }: { id: string }) {
  useInstalledExtensions()
  const installed = useInstalledExtension(id)
  // Lets the page fill at once when the extension was opened from the market list, before the
  // gallery has answered.
  const listed = useMarket(({ extensions }) => extensions.find((extension) => isSameId(extension.id, id)))
  const result = useAsyncResult(id, () => findExtension(id))
  // The gallery's own answer wins. While it is pending, has failed or lacks the extension, the
  // listed copy is used if there is one.
  const offered = (result?.success && result.extension) || listed
  const shown = offered ?? installed
  // Falsy while the answer is pending, which shows Loading if there is no other data. With a
  // listed copy, a failure goes unmentioned, as the page is complete without it.
  const problem = result && !offered && (result.success ? '扩展市场里没有这个扩展' : result.error)
  // The note on what works here is left out only if the installed copy has file icons, so it also
  // shows for extensions not yet installed. Keying Texts by id returns it to the readme tab for
  // another extension.
  return (
    <div className="extension-detail">
      {shown && <Header extension={shown} offered={offered} />}
      {shown && !installed?.hasFileIcons && <small>{EFFECT_OF_EXTENSIONS}</small>}
      {!shown && (problem ? <EmptyState icon="Puzzle" title={id} hint={problem} /> : <Loading />)}
      {offered ? (
        <div className="extension-body">
          <Texts key={offered.id} {...offered} />
          <Facts {...offered} />
        </div>
      ) : (
        shown && (
          <>
            <p>{shown.description}</p>
            <small>{problem}</small>
          </>
        )
      )}
    </div>
  )
}

const Loading = () => (
  <p className="extension-loading">
    <Spinner /> 加载中...
  </p>
)

interface HeaderProps {
  extension: GalleryExtension | InstalledExtension
  /**
   * Source of the icon, the publisher's display name, the downloads and the rating. Without it the
   * default icon is drawn and the numbers are hidden.
   */
  offered?: GalleryExtension
}

function Header({ extension, offered }: HeaderProps) {
  const { displayName, publisher, version } = extension
  // Zero stands for missing numbers too, and the header hides both alike.
  const { installCount = 0, ratingAverage = 0, ratingCount = 0 } = offered ?? {}
  return (
    <header>
      <ExtensionIcon address={offered?.icon} size={72} />
      <div>
        <h1>{displayName}</h1>
        <p>
          {offered?.publisherName} @{publisher}
        </p>
        <p>
          {version && <span>v{version}</span>}
          {installCount > 0 && (
            <span>
              <Icon name="Download" size={12} /> {shortCount(installCount, 'K')} 次下载
            </span>
          )}
          {ratingAverage > 0 && (
            <span>
              <Stars rating={ratingAverage} /> {ratingAverage.toFixed(1)}
              {ratingCount > 0 && `（${shortCount(ratingCount, 'K')}）`}
            </span>
          )}
        </p>
      </div>
      <InstallButton extension={extension} isAlone />
    </header>
  )
}

const texts = {
  readme: { label: '详细信息', nothing: '暂无详细信息' },
  changelog: { label: '更改日志', nothing: '暂无更改日志' },
}
type TextKind = keyof typeof texts

function Texts({ id, description, screenshots, hasReadme, hasChangelog }: GalleryExtension) {
  const [kind, setKind] = useState<TextKind>('readme')
  // The `id` in this callback is the tab's and hides the extension's id, which Text needs below.
  const choices = (['readme', 'changelog'] as const).map((id) => ({ id, label: texts[id].label }))
  // One existing text is enough to show both tabs. The other tab then shows its "nothing" message
  // or an error.
  return (
    <main>
      {description && <p>{description}</p>}
      {screenshots.length > 0 && (
        <Section title="截图">
          {screenshots.map((address, at) => (
            <img key={address} src={address} alt={`Screenshot ${at + 1}`} loading="lazy" />
          ))}
        </Section>
      )}
      {(hasReadme || hasChangelog) && (
        <>
          <Tabs label="说明" choices={choices} current={kind} onChange={setKind} />
          <Text id={id} kind={kind} />
        </>
      )}
    </main>
  )
}

/** Shows the extension's readme or changelog. The Markdown component removes unsafe HTML. */
function Text({ id, kind }: { id: string; kind: TextKind }) {
  // The key names both the extension and the text, as the answer depends on both. Returning to a
  // tab soon is answered from the gallery's cache.
  const result = useAsyncResult(`${id} ${kind}`, () => readExtensionText(id, kind))
  if (!result) return <Loading />
  if (!result.success) return <Notice text={result.error} />
  // A text of nothing but white space counts as empty.
  return result.text.trim() ? <StreamingMarkdown text={result.text} /> : <p>{texts[kind].nothing}</p>
}

function Facts({ id, categories, tags, lastUpdated, publishedDate }: GalleryExtension) {
  return (
    <aside>
      {categories.length > 0 && (
        <Section title="分类">
          <Words words={categories} />
        </Section>
      )}
      {tags.length > 0 && (
        <Section title="标签">
          <Words words={tags} />
        </Section>
      )}
      <Section title="详细信息">
        <dl>
          {lastUpdated && <Fact name="更新日期" value={dateOf(lastUpdated)} />}
          {publishedDate && <Fact name="发布日期" value={dateOf(publishedDate)} />}
          <Fact name="扩展 ID" value={<code>{id}</code>} />
        </dl>
      </Section>
    </aside>
  )
}

/**
 * Uses the user's time zone, so 20:00 UTC already shows as the next day in UTC+8.
 */
const dateOf = (text: string) => new Date(text).toLocaleDateString('zh-CN')

/**
 * Repeated words are dropped, as they would also be repeated React keys.
 */
const Words = ({ words }: { words: string[] }) =>
  [...new Set(words)].map((word) => <Badge key={word}>{word}</Badge>)

const Fact = ({ name, value }: { name: string; value: ReactNode }) => (
  <div>
    <dt>{name}</dt>
    <dd>{value}</dd>
  </div>
)

const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <section>
    <h2>{title}</h2>
    {children}
  </section>
)
