/*
 * Collects web pages from the results of successful tool calls. Each step is first checked for
 * being a web call, then yields either the one page it names or the links in its text. The pages
 * are merged by address, in the order in which they were first met.
 */
import type { AgentStep } from '../../../../../shared/agent/events'
import { toolCardStatus } from '../../../../../shared/agent/toolCardStatus'
import { parseCutRecord } from '../../../../../shared/text/parseCutRecord'
import { displayDomain } from '../sites/sites'

export interface BrowsedPage {
  title: string
  url: string
  summary: string
}

/**
 * Applies to each step, not to the whole task.
 */
const MAX_LINKS = 5
const MAX_SUMMARY_LENGTH = 200

/** Returns the web pages that a task has read, each once. */
export function browsedPages(steps: readonly AgentStep[]): BrowsedPage[] {
  const pages = new Map<string, BrowsedPage>()
  for (const step of steps) {
    if (step.type !== 'tool_result' || !isOfWeb(step) || toolCardStatus(step, false) !== 'success') continue
    // The first entry for an address keeps its title and summary, even if a later one has a better
    // title.
    for (const page of pagesIn(step)) if (!pages.has(page.url)) pages.set(page.url, page)
  }
  return [...pages.values()]
}

/**
 * Returns whether a tool call reads web pages. The program's own tools have a globe icon; other tools are recognised by
 * name.
 */
function isOfWeb({ metadata: { display, toolName = '', args } }: AgentStep): boolean {
  // When display data exists, the tool's name is ignored. A call without a method counts as GET,
  // while a POST is left out.
  if (display) return display.icon === 'Globe' && (args?.method ?? 'GET') === 'GET'
  return /web|browse|search|fetch/i.test(toolName)
}

function pagesIn({ metadata: { args = {}, result = '' } }: AgentStep): BrowsedPage[] {
  const answer = parseCutRecord(result)
  // Picks the first value that is a string and not blank, so that fields of other types in a
  // tool's JSON are passed over. Returns an empty text if there is none.
  const text = (...values: unknown[]) =>
    values.find((value): value is string => typeof value === 'string' && value.trim() !== '') ?? ''
  const url = text(answer?.url, answer?.link, args.url)
  if (/^https?:/i.test(url)) {
    // No closing tag is required, so a title is found even where the body was cut right after it.
    const heading = /<title[^>]*>([^<]+)/i.exec(text(answer?.body))?.[1]
    const title = text(answer?.title, answer?.name, heading, displayDomain(url)).trim()
    return [{ url, title, summary: text(answer?.content, answer?.snippet).slice(0, MAX_SUMMARY_LENGTH) }]
  }
  const links = [...result.matchAll(/\[([^\]]+)\]\((https?:[^\s)]+)\)/gi)]
  return links.slice(0, MAX_LINKS).map(([, title = '', url = '']) => ({ title, url, summary: '' }))
}
