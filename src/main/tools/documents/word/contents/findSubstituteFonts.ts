import { runProgram } from '../../../../base/processes/childProcess'

export interface SubstituteFont {
  /** The name of the missing font. */
  name: string
  /** The path of the installed font that replaces it. */
  file: string
}

const found = new Map<string, Promise<string | undefined>>()

/**
 * Finds the fonts that Linux uses instead of missing ones, both regular and bold. Their lines have a different
 * height, which affects the page numbers in the table of contents. On other systems, the common Chinese fonts are
 * installed with the office programs.
 */
export async function findSubstituteFonts(names: string[]): Promise<SubstituteFont[]> {
  if (process.platform !== 'linux') return []
  const wanted = [...new Set(names)].flatMap((name) => [
    { name, isBold: false },
    { name, isBold: true },
  ])
  const fonts = await Promise.all(
    wanted.map(async ({ name, isBold }) => {
      const key = `${name} ${isBold}`
      if (!found.has(key)) found.set(key, findSubstituteFont(name, isBold))
      return { name, file: await found.get(key) }
    }),
  )
  return fonts.filter((font): font is SubstituteFont => font.file !== undefined)
}

async function findSubstituteFont(name: string, isBold: boolean): Promise<string | undefined> {
  try {
    const pattern = `${name.replace(/[-:,\\]/g, '\\$&')}${isBold ? ':bold' : ''}:lang=zh-cn`
    const { stdout } = await runProgram('fc-match', ['-f', '%{family}\n%{file}', pattern], {
      timeoutMs: 5000,
    })
    const [families = '', file] = stdout.split('\n')
    const isMissing = !families.split(',').includes(name)
    return isMissing && file && /\.(?:ttf|otf|ttc|otc)$/i.test(file) ? file : undefined
  } catch {
    return undefined // without fontconfig, the default font metrics are used
  }
}
