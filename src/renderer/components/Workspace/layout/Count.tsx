const MOST_SHOWN = 99

/** A small number on a button, such as of changes; nothing for none. */
export const Count = ({ value }: { value: number }) =>
  value > 0 ? <data className="count">{value > MOST_SHOWN ? `${MOST_SHOWN}+` : value}</data> : null
