/*
 * Draws a long table as a stack of tables: the first has the header and the first rows, and each
 * later one has only rows. Since separate tables would each choose their own columns, the header
 * cells of the first are measured and their widths passed to the others, which aren't drawn until
 * the widths are known. Memoized rows keep new parts from rendering the old ones again.
 */
import type { Tokens } from 'marked'
import { memo, useLayoutEffect, useRef, useState, type RefObject } from 'react'
import { chunk } from '../chunk'
import { Inline } from './Inline'
import { isSame } from '../reading/isSame'

/**
 * A table that may come in several parts. The first part sets the column widths, because otherwise the
 * browser would measure all rows again for each new one.
 */
export function Table({ parts }: { parts: Tokens.Table[] }) {
  // Parts are shortened before the first is taken, so a single part of 250 rows becomes 100 in the
  // main table and 100 and 50 below it.
  const [first, ...more] = parts.flatMap(inShortParts)
  const table = useRef<HTMLTableElement>(null)
  const widths = useColumnWidths(table, more.length > 0)
  return (
    <div className="markdown-table">
      <table ref={table}>
        <thead>
          <tr>
            {first?.header.map(({ tokens, align }, at) => (
              <th key={at} align={align ?? undefined}>
                <Inline tokens={tokens} />
              </th>
            ))}
          </tr>
        </thead>
        {first && <Rows part={first} />}
      </table>
      {widths.length > 0 && more.map((part, at) => <MoreRows key={at} part={part} widths={widths} />)}
    </div>
  )
}

const MAX_ROWS = 100

/** Splits a long part into shorter ones. */
function inShortParts(part: Tokens.Table): Tokens.Table[] {
  if (part.rows.length <= MAX_ROWS) return [part]
  // Each piece gets a `raw` made from its own cells. The spread alone would give every piece the
  // source of the whole part.
  return chunk(part.rows, MAX_ROWS).map((rows) => ({
    ...part,
    rows,
    raw: rows.flatMap((row) => row.map(({ text }) => text)).join('\n'),
  }))
}

/**
 * The widths are compared by identity, which works because the array stays the same in the state
 * until the next measurement.
 */
const MoreRows = memo(
  function MoreRows({ part, widths }: { part: Tokens.Table; widths: number[] }) {
    return (
      <div className="markdown-skipped" style={{ width: widths.reduce((sum, width) => sum + width, 0) }}>
        <table>
          <colgroup>
            {widths.map((width, column) => (
              <col key={column} style={{ width }} />
            ))}
          </colgroup>
          <Rows part={part} />
        </table>
      </div>
    )
  },
  (before, after) => before.widths === after.widths && isSame(before.part, after.part),
)

const Rows = memo(
  function Rows({ part }: { part: Tokens.Table }) {
    return (
      <tbody>
        {part.rows.map((cells, at) => (
          <tr key={at}>
            {cells.map(({ tokens, align }, column) => (
              <td key={column} align={align ?? undefined}>
                <Inline tokens={tokens} />
              </td>
            ))}
          </tr>
        ))}
      </tbody>
    )
  },
  (before, after) => isSame(before.part, after.part),
)

function useColumnWidths(table: RefObject<HTMLTableElement | null>, isWanted: boolean): number[] {
  const [widths, setWidths] = useState<number[]>([])
  // A layout effect runs before the browser paints, so the other parts appear together with the
  // first.
  useLayoutEffect(() => {
    if (!isWanted || !table.current) return
    const measure = () => {
      const heads = [...(table.current?.querySelectorAll('th') ?? [])]
      // Unlike offsetWidth, this keeps fractions of a pixel, so rounding errors don't add up over
      // many columns.
      setWidths(heads.map((head) => head.getBoundingClientRect().width))
    }
    const onResize = new ResizeObserver(measure)
    onResize.observe(table.current)
    // The observer reports only later, so the first measurement is made by hand.
    measure()
    return () => onResize.disconnect()
  }, [table, isWanted])
  return widths
}
