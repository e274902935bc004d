import { realpath, stat } from 'node:fs/promises'
import { dirname, extname, isAbsolute, join, resolve } from 'node:path'
import { startProgram } from '../../base/processes/childProcess'

const stillRunningMs = 3000
const explorer = join(process.env.SystemRoot ?? 'C:\\Windows', 'explorer.exe')
const addressSchemes = new Set(['http:', 'https:', 'mailto:'])

/** Types of files that the system displays. Other files might be executed when they are opened. */
const shownTypes = new Set(
  `txt md markdown log csv tsv json xml yaml yml pdf rtf doc docx xls xlsx ppt pptx odt ods odp
   png jpg jpeg gif webp bmp svg ico tif tiff mp3 wav ogg flac m4a mp4 mov webm mkv avi html htm css
   ts tsx jsx vue java go rs c h cpp hpp cs swift kt sql toml ini`.split(/\s+/),
)

/** Folders that macOS would run, install or load. */
const programFolder = /\.(app|pkg|mpkg|workflow|action|prefpane|saver|service|bundle)$/i

/** Opens a web or mail address with the default program. */
export async function openAddress(url: string): Promise<void> {
  const address = webAddress(url)
  // Explorer would treat some addresses with a query as a folder.
  if (process.platform === 'win32') await run('rundll32.exe', ['url.dll,FileProtocolHandler', address])
  else await launch(address)
}

/** Returns the complete address; throws if it must not be opened. */
export function webAddress(url: string): string {
  const parsed = URL.canParse(url) ? new URL(url) : undefined
  if (!parsed || !addressSchemes.has(parsed.protocol)) throw new Error(`不能打开这个地址：${url}`)
  return parsed.href
}

/** Opens a folder or document. A file that could be executed is shown in its folder instead. */
export async function openPath(path: string): Promise<void> {
  const found = await statExisting(path)
  const target = await realpath(path) // a link could look like a document but lead to a program
  const isShown = found.isDirectory()
    ? !programFolder.test(target)
    : shownTypes.has(extname(target).slice(1).toLowerCase())
  if (isShown) await launch(target)
  else await revealPath(path)
}

export async function revealPath(path: string): Promise<void> {
  await statExisting(path)
  const target = resolve(path)
  if (process.platform === 'darwin') await run('open', ['-R', target])
  else if (process.platform === 'win32') await run(explorer, [`/select,"${target}"`], true)
  else await launch(dirname(target))
}

export async function statExisting(path: string) {
  if (!isAbsolute(path)) throw new Error(`不是完整路径：${path}`)
  return stat(path).catch(() => {
    throw new Error(`文件不存在：${path}`)
  })
}

async function launch(target: string): Promise<void> {
  if (process.platform === 'darwin') await run('open', [target])
  else if (process.platform === 'win32') await run(explorer, [`"${target}"`], true)
  else await run('xdg-open', [target])
}

/**
 * Starts a program that continues after this one ends, because it may display the opened document itself. Explorer
 * needs `verbatim`: it takes a comma for the end of a path unless exactly the path is in quotes.
 */
function run(program: string, args: string[], verbatim = false): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = startProgram(program, args, { stdio: 'ignore', outlivesProgram: true, verbatim })
    const timer = setTimeout(resolve, stillRunningMs)
    child.once('error', () => reject(new Error('系统没有可用的打开程序')))
    child.once('exit', (code) => {
      clearTimeout(timer)
      // Explorer returns 1 even if it has opened the target.
      if (code === 0 || program === explorer) resolve()
      else reject(new Error('系统没能打开它，可能没有安装对应的程序'))
    })
  })
}
