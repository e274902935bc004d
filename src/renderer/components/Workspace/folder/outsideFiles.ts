import { showToast } from '../../controls/overlays/Toast'

/** Where files lie that come from another program. Where the browser doesn't tell, the user is told another way. */
export async function placesOf(files: FileList, otherWay: string): Promise<string[]> {
  const paths = await Promise.all([...files].map((file) => hostApi.pathOfFile(file)))
  if (paths.includes(null)) showToast(`浏览器没有告诉文件的位置，请${otherWay}`)
  return paths.filter((path) => path !== null)
}
