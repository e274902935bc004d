const longestName = 31

/** The names as a workbook can hold them: without forbidden characters, not too long, each only once. */
export function writtenNames(names: string[]): string[] {
  const taken = new Set(['history']) // Excel keeps that one for itself
  return names.map((name, index) => {
    const base =
      name
        .replace(/[[\]*?:/\\]/g, '_')
        .replace(/\s+/g, ' ')
        .replace(/^[' ]+|[' ]+$/g, '') || `工作表${index + 1}`
    let written = cut(base, longestName)
    for (let number = 2; taken.has(written.toLowerCase()); number++) {
      const ending = ` (${number})`
      written = cut(base, longestName - ending.length) + ending
    }
    taken.add(written.toLowerCase())
    return written
  })
}

function cut(name: string, length: number): string {
  return name.slice(0, length).replace(/[\uD800-\uDBFF' ]+$/, '')
}
