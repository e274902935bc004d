const maxNameLength = 31

/** Returns valid and unique sheet names: without forbidden characters and within the maximum length. */
export function validSheetNames(names: string[]): string[] {
  const taken = new Set(['history']) // reserved by Excel
  return names.map((name, index) => {
    const base =
      name
        .replace(/[[\]*?:/\\]/g, '_')
        .replace(/\s+/g, ' ')
        .replace(/^[' ]+|[' ]+$/g, '') || `工作表${index + 1}`
    let written = cut(base, maxNameLength)
    for (let number = 2; taken.has(written.toLowerCase()); number++) {
      const ending = ` (${number})`
      written = cut(base, maxNameLength - ending.length) + ending
    }
    taken.add(written.toLowerCase())
    return written
  })
}

function cut(name: string, length: number): string {
  return name.slice(0, length).replace(/[\uD800-\uDBFF' ]+$/, '')
}
