import { runProgram } from '../../../../base/processes/childProcess'

export interface StandIn {
  /** The font that a document asks for. */
  name: string
  /** The file of the font that this machine shows in its place. */
  file: string
}

const found = new Map<string, Promise<string | undefined>>()

/**
 * The fonts that Linux shows in place of missing ones, for plain text and for bold. Their lines are of another height,
 * so the page numbers in a table of contents must go by them. Elsewhere the office programs bring the usual Chinese
 * fonts along.
 */
export async function findStandIns(names: string[]): Promise<StandIn[]> {
  if (process.platform !== 'linux') return []
  const wanted = [...new Set(names)].flatMap((name) => [
    { name, isBold: false },
    { name, isBold: true },
  ])
  const fonts = await Promise.all(
    wanted.map(async ({ name, isBold }) => {
      const key = `${name} ${isBold}`
      if (!found.has(key)) found.set(key, findStandIn(name, isBold))
      return { name, file: await found.get(key) }
    }),
  )
  return fonts.filter((font): font is StandIn => font.file !== undefined)
}

async function findStandIn(name: string, isBold: boolean): Promise<string | undefined> {
  try {
    const pattern = `${name.replace(/[-:,\\]/g, '\\$&')}${isBold ? ':bold' : ''}:lang=zh-cn`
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
