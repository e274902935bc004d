import { runProgram } from '../../../../base/processes/childProcess'

export interface StandIn {
  /** The font that a document asks for. */
  name: string
  /** The file of the font that this machine shows in its place. */
  file: string
}

const found = new Map<string, Promise<string | undefined>>()

/**
 * The fonts that Linux shows in place of missing ones. Their lines are taller, so the page numbers in a table
 * of contents must go by them. Elsewhere the office programs bring the usual Chinese fonts along.
 */
export async function findStandIns(names: string[]): Promise<StandIn[]> {
  if (process.platform !== 'linux') return []
  const fonts = await Promise.all(
    [...new Set(names)].map(async (name) => {
      if (!found.has(name)) found.set(name, findStandIn(name))
      return { name, file: await found.get(name) }
    }),
  )
  return fonts.filter((font): font is StandIn => font.file !== undefined)
}

async function findStandIn(name: string): Promise<string | undefined> {
  try {
    const pattern = `${name.replace(/[-:,\\]/g, '\\$&')}:lang=zh-cn`
    const { stdout } = await runProgram('fc-match', ['-f', '%{family}\n%{file}', pattern], {
      timeoutMs: 5000,
    })
    const [families = '', file] = stdout.split('\n')
    const isMissing = !families.split(',').includes(name)
    return isMissing && file && /\.(?:ttf|otf|ttc|otc)$/i.test(file) ? file : undefined
  } catch {
    return undefined // without fontconfig the usual measures serve
  }
}
