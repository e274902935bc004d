/** Checks for a new version and returns a message for the user. */
export async function checkForUpdates(): Promise<string> {
  const version = window.hostApi?.versions.app
  try {
    const found = await window.hostApi?.updater.check()
    if (found?.state === 'available') return `发现新版本 v${found.version}`
    if (found?.state === 'current') return `当前已是最新版本 v${version}`
    return `当前版本 v${version}，未设置更新来源`
  } catch {
    return `当前版本 v${version}，暂时无法检查更新`
  }
}
