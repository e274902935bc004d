/*
 * Gives uniform access to the formatted runs of a block, wherever its type stores them: directly,
 * in list items or in table cells. Both functions must cover the same block types.
 */
import type { InlineRun } from '../../text/textMarks'
import type { Block } from './toBlocks'

/** Returns all text runs of a block. */
export function runsIn(block: Block): InlineRun[] {
  switch (block.type) {
    case 'heading':
    case 'paragraph':
    case 'quote':
      return block.runs
    case 'list':
      return block.items.flatMap((item) => item.runs)
    case 'table':
      // Header and rows together form rows of cells of runs, so flattening two levels leaves
      // single runs.
      return [block.header, ...block.rows].flat(2)
    default:
      return []
  }
}

/** Returns a copy of a block with all its text runs changed. */
export function mapRuns(block: Block, change: (run: InlineRun) => InlineRun): Block {
  const changeAll = (runs: InlineRun[]) => runs.map(change)
  switch (block.type) {
    case 'heading':
    case 'paragraph':
    case 'quote':
      return { ...block, runs: changeAll(block.runs) }
    case 'list':
      return { ...block, items: block.items.map((item) => ({ ...item, runs: changeAll(item.runs) })) }
    case 'table':
      return {
        ...block,
        header: block.header.map(changeAll),
        rows: block.rows.map((row) => row.map(changeAll)),
      }
    // Blocks without runs come back as the same object, not a copy.
    default:
      return block
  }
}
