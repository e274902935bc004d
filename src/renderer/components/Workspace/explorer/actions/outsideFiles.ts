import { showToast } from '../../../controls/overlays/Toast'

/** Where files lie that come from another program. */
export async function placesOf(files: FileList): Promise<string[]> {
  const paths = await Promise.all([...files].map((file) => hostApi.pathOfFile(file)))
  if (paths.includes(null)) showToast('浏览器没有告诉文件的位置，请在系统的文件管理器里复制')
  return paths.filter((path) => path !== null)
}
