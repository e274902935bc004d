import type { ReactNode } from 'react'

/**
 * A link that opens in the system's browser. Search results can contain any address, so only http and https become
 * links.
 */
export const SourceLink = ({ url, children }: { url: string; children: ReactNode }) =>
  isWebPage(url) ? <a href={url}>{children}</a> : <span>{children}</span>

export const isWebPage = (url: string): boolean => /^https?:\/\//i.test(url)
