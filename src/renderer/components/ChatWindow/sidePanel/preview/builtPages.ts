/*
 * Gathers the pages to offer in the preview. Server addresses are parsed from the tool results in
 * the tasks' steps, and paths are picked from the created files. Servers come first, so they
 * survive when the merged list is cut.
 */
import type { AgentStep } from '../../../../../shared/agent/events'
import { parseCutRecord } from '../../../../../shared/text/parseCutRecord'
import { isWebPageFile } from '../../../../fileTypes/fileTypes'
import type { AgentTask } from '../../../../stores/tasks/agentTask'
import type { CreatedFile } from '../artifacts/createdFiles'

const MAX_PAGES = 6

/** Returns what tasks have built for the browser: the addresses of their servers, followed by web pages. */
export function builtPages(tasks: readonly AgentTask[], files: readonly CreatedFile[]): string[] {
  // Only the steps within a task are reversed, which puts its latest server first. The order of
  // the tasks is the caller's.
  const servers = tasks.flatMap(({ steps }) => steps.flatMap(serverOf).toReversed())
  const pages = files.map(({ path }) => path).filter(isWebPageFile)
  const isFirst = (path: string) => /[\\/]index\.html?$/i.test(path)
  const sorted = [...pages.filter(isFirst), ...pages.filter((path) => !isFirst(path))]
  return [...new Set([...servers, ...sorted])].slice(0, MAX_PAGES)
}

function serverOf({ type, metadata: { result = '' } }: AgentStep): string[] {
  // The cheap text search avoids parsing results that can't describe a server.
  if (type !== 'tool_result' || !result.includes('"devServer"')) return []
  const { success, devServer, url } = parseCutRecord(result) ?? {}
  return success && devServer && typeof url === 'string' ? [url] : []
}
