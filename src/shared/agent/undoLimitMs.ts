/** A change can be undone for 14 days. */
export const undoLimitMs = 14 * 86_400_000
