import type { IconName } from '../../theme/icons'
import { Tabs } from '../controls/layout/Tabs'

interface FilterTabsProps<Id extends string> {
  label: string
  filters: readonly { id: Id; label: string; icon: IconName }[]
  /** Returns the number to show; undefined for none. */
  countOf(id: Id): number | undefined
  current: NoInfer<Id>
  onChange(id: NoInfer<Id>): void
}

/** Filters a list. Clicking the selected filter again selects the first one, which shows all. */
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
