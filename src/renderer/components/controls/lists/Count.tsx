import './count.css'

const MAX_SHOWN = 99

export const countText = (count: number): string => (count > MAX_SHOWN ? `${MAX_SHOWN}+` : String(count))

/** A small number on a button; hidden for 0. */
export const Count = ({ value, label }: { value: number; label?: string }) =>
  value > 0 ? (
    <data className="count" aria-label={label}>
      {countText(value)}
    </data>
  ) : null
