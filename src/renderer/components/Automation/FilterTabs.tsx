import type { IconName } from '../../theme/icons'
import { Tabs } from '../controls/layout/Tabs'

interface FilterTabsProps<Id extends string> {
  label: string
  filters: readonly { id: Id; label: string; icon: IconName }[]
  /** Nothing where no number is to stand. */
  countOf(id: Id): number | undefined
  current: NoInfer<Id>
  onChange(id: NoInfer<Id>): void
}

/** Chooses what a list shows; the chosen one chosen again shows all, which is the first. */
export function FilterTabs<Id extends string>(props: FilterTabsProps<Id>) {
  const { label, filters, countOf, current, onChange } = props
  const choices = filters.map(({ id, label, icon }) => ({
    id,
    icon,
    label: (
      <>
        {label} <data>{countOf(id)}</data>
      </>
    ),
  }))
  return (
    <Tabs
      label={label}
      choices={choices}
      current={current}
      onChange={(id) => onChange(id === current ? filters[0]!.id : id)}
    />
  )
}
