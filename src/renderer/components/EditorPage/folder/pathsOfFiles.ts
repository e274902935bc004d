import { showToast } from '../../controls/overlays/Toast'

/**
 * Returns the paths of files that were dropped or pasted from another program. If the browser doesn't provide
 * them, shows the user the other way.
 */
export async function pathsOfFiles(files: FileList, otherWay: string): Promise<string[]> {
  const paths = await Promise.all([...files].map((file) => hostApi.pathOfFile(file)))
  if (paths.includes(null)) showToast(`浏览器没有告诉文件的位置，请${otherWay}`)
  return paths.filter((path) => path !== null)
}
