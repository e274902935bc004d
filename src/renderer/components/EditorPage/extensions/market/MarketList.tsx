/*
 * Draws the market store's results, or a note if there are none: searching, failed or nothing
 * found. It keeps no results itself: End asks the store for further pages, while the retry button
 * and the address form start a new search. Each change of the store then redraws the list.
 */
import { useEffect, useEffectEvent, useRef, useState, type FormEvent } from 'react'
import type { GalleryExtension, GalleryPlace } from '../../../../../shared/hostApi/extension'
import { failure } from '../../../../../shared/result'
import { shortCount } from '../../../../../shared/text/shortCount'
import { Icon } from '../../../../theme/Icon'
import { Button } from '../../../controls/buttons/Button'
import { TextField } from '../../../controls/Fields'
import { EmptyState } from '../../../controls/lists/EmptyState'
import { Spinner } from '../../../controls/Spinner'
import { showToast } from '../../../controls/overlays/Toast'
import { ExtensionRow } from '../ExtensionRow'
import { Stars } from '../facts'
import { addPage, hasMore, searchMarket, useMarket } from './useMarket'

/** The gallery's extensions. Scrolling to the end loads more. */
export function MarketList() {
  const { extensions, isSearching, page, problem } = useMarket()
  // Rows stay visible during a new search, so the notes are for an empty list only. isSearching is
  // tested first because the last problem stays in the store until the new search ends.
  if (extensions.length === 0) return isSearching ? <Searching /> : problem ? <Problem /> : <NothingFound />
  return (
    <>
      <ul className="extension-rows">
        {extensions.map((extension) => (
          <ExtensionRow key={extension.id} extension={extension} details={<MarketFacts {...extension} />} />
        ))}
      </ul>
      <End key={page} />
    </>
  )
}

/**
 * The comparisons with 0 matter: a bare `0 &&` would make React draw the number 0.
 */
const MarketFacts = ({ installCount, ratingAverage }: GalleryExtension) => (
  <>
    {installCount > 0 && (
      <span title="下载次数">
        <Icon name="Download" size={11} /> {shortCount(installCount, 'K')}
      </span>
    )}
    {ratingAverage > 0 && (
      <span>
        <Stars rating={ratingAverage} /> {ratingAverage.toFixed(1)}
      </span>
    )}
  </>
)

const Searching = () => (
  <p className="extensions-note">
    <Spinner /> 正在加载扩展...
  </p>
)

function Problem() {
  const problem = useMarket(({ problem }) => problem)
  const [gallery, setGallery] = useState<GalleryPlace>()
  const look = () => void hostApi.extension.getGallery().then(setGallery)
  // `look` returns nothing thanks to `void`; React would take a returned value for a cleanup
  // function.
  useEffect(look, [])
  // Which message fits depends on whether an address is set, so nothing is drawn until that is
  // known.
  if (!gallery) return null
  return (
    <div className="extensions-problem">
      {gallery.address ? (
        <>
          <EmptyState icon="Blocks" title="扩展市场暂不可用" hint={problem} />
          <Button onClick={() => void searchMarket()}>重试</Button>
        </>
      ) : (
        <EmptyState icon="Blocks" title="从哪个扩展市场安装？" hint="填入它的地址，例如公司内部的扩展市场" />
      )}
      {!gallery.isFixed && <GalleryAddress address={gallery.address ?? ''} onChosen={look} />}
    </div>
  )
}

function GalleryAddress({ address, onChosen }: { address: string; onChosen(): void }) {
  // Takes the address only when the form is mounted; later changes of it don't overwrite what the
  // user typed.
  const [typed, setTyped] = useState(address)
  const choose = async (event: FormEvent) => {
    event.preventDefault()
    // A rejected call becomes a failed result, so both kinds of error end in the same toast and
    // leave the list alone.
    const result = await hostApi.extension.setGallery(typed).catch(failure)
    if (!result.success) return showToast(`❌ ${result.error}`)
    onChosen()
    await searchMarket()
  }
  return (
    <form onSubmit={(event) => void choose(event)}>
      <TextField aria-label="扩展市场的地址" placeholder="https://..." value={typed} onChange={setTyped} />
      <Button type="submit" kind="primary" disabled={!typed.trim()}>
        使用
      </Button>
    </form>
  )
}

function NothingFound() {
  // Trimmed as for the search, so a query of spaces counts as none.
  const query = useMarket(({ query }) => query.trim())
  return <EmptyState icon="Puzzle" title={query ? `未找到 "${query}" 相关的扩展` : '暂无扩展数据'} />
}

/** Loads the next page when the user scrolls near the end. */
function End() {
  const market = useMarket()
  const end = useRef<HTMLParagraphElement>(null)
  const isThereMore = hasMore(market)
  const add = useEffectEvent(() => void addPage())
  // An observer reports when it starts and then only on changes. The list keys End by page, so
  // each loaded page brings a new observer, which loads another if the end is still in view. After
  // a failed page the old one stays, and the end must leave the view and return.
  useEffect(() => {
    if (!isThereMore) return
    // The root must be the panel's scrolling element, found by its class. The margin counts the
    // end as visible 100 pixels early.
    const observer = new IntersectionObserver(([entry]) => entry?.isIntersecting && add(), {
      root: end.current!.closest('.extensions-list'),
      rootMargin: '100px',
    })
    observer.observe(end.current!)
    return () => observer.disconnect()
  }, [isThereMore])
  return (
    <p ref={end} className="extensions-note">
      {market.isAdding && (
        <>
          <Spinner /> 加载更多...
        </>
      )}
      {!isThereMore && `已加载全部 ${market.extensions.length} 个扩展`}
    </p>
  )
}
