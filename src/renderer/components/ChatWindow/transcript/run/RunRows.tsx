import { RowView } from '../RowView'
import { useFold } from '../Fold'
import type { TaskRow } from './taskRows'

/** The rows of a task under its header, which folds them: all but what waits for an answer. */
export function RunRows({ rows }: { rows: readonly TaskRow[] }) {
  const [isOpen] = useFold(rows[0]!.key, true)
  const shown = isOpen ? rows : rows.filter(({ kind }) => staysOpen.has(kind))
  return (
    <section className="run">
      {shown.map((row) => (
        <RowView key={row.key} row={row} />
      ))}
    </section>
  )
}

const staysOpen = new Set<TaskRow['kind']>(['run', 'prompt', 'approval'])
