import type { ReactNode } from 'react'

/** Opens in the system's browser. What a search has found may name anything: only pages of the web are opened. */
export const SourceLink = ({ url, children }: { url: string; children: ReactNode }) =>
  isWebPage(url) ? <a href={url}>{children}</a> : <span>{children}</span>

export const isWebPage = (url: string): boolean => /^https?:\/\//i.test(url)
