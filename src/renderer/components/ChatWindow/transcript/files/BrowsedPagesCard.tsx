/*
 * Shows a foldable list of web pages with title, address and optional summary. The links are built
 * only while it is unfolded, and each address serves as a key, so it should occur once.
 */
import { Icon } from '../../../../theme/Icon'
import { Fold } from '../parts/Fold'
import type { BrowsedPage } from './browsedPages'
import './files.css'

/** Lists the web pages that a task has read. */
export function BrowsedPagesCard({ rowKey, pages }: { rowKey: string; pages: readonly BrowsedPage[] }) {
  // Without pages there is no empty fold.
  if (pages.length === 0) return null
  return (
    <Fold
      rowKey={rowKey}
      className="browsed-pages"
      label={
        <>
          <Icon name="Globe" size={14} />
          <span>浏览 {pages.length} 个页面</span>
        </>
      }
    >
      {() =>
        pages.map(({ title, url, summary }) => (
          <a key={url} href={url} rel="noreferrer">
            <strong>{title}</strong>
            <small>{url}</small>
            {summary && <p>{summary}</p>}
          </a>
        ))
      }
    </Fold>
  )
}
