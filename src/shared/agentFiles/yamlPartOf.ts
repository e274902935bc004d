/** What of a file is YAML where that is asked for: an agent file holds a prompt below its settings. */
export function yamlPartOf(path: string, text: string): string {
  const settings = /^\uFEFF?---\r?\n(?:[^]*?\n)?(?=---)/.exec(text)?.[0]
  return /\.vesk$/i.test(path) && settings ? settings : text
}
