let tabs = 0

/** A name for an editor's tab that no other has, not even one from before the page was loaded. */
export const newTabId = (): string => `tab-${++tabs}-${Date.now()}`
