let tabs = 0

/** Returns a unique id for an editor tab. The time keeps it unique across page loads. */
export const newTabId = (): string => `tab-${++tabs}-${Date.now()}`
