import './count.css'

const MOST_SHOWN = 99

export const countText = (count: number): string => (count > MOST_SHOWN ? `${MOST_SHOWN}+` : String(count))

/** A small number on a button, such as of changes; nothing for none. */
export const Count = ({ value, label }: { value: number; label?: string }) =>
  value > 0 ? (
    <data className="count" aria-label={label}>
      {countText(value)}
    </data>
  ) : null
