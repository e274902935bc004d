import type { UpdaterApi } from '../../../shared/hostApi/shell'

type UpdateState = Awaited<ReturnType<UpdaterApi['check']>>

/** Reads the newest version from the feed, a JSON record with `version`. Nothing is downloaded or installed. */
export async function checkForUpdate(feed: string, current: string): Promise<UpdateState> {
  if (!feed) return { state: 'off' }
  if (new URL(feed).protocol !== 'https:') throw new Error('更新地址必须使用 https')
  const response = await fetch(feed, { signal: AbortSignal.timeout(10_000) })
  if (!response.ok) throw new Error(`更新服务返回 ${response.status}`)
  const latest = (await response.json()) as { version?: unknown }
  if (typeof latest.version !== 'string' || !versionPattern.test(latest.version))
    throw new Error('更新服务的回答无法识别')
  return isNewer(latest.version, current)
    ? { state: 'available', version: latest.version }
    : { state: 'current' }
}

const versionPattern = /^\d+(\.\d+){0,3}$/

function isNewer(version: string, than: string): boolean {
  return version.localeCompare(than, 'en', { numeric: true }) > 0
}
