/** Lines `from` to `to` of a text (the last one excluded) became lines `newFrom` to `newTo` of the other. */
interface LineEdit {
  from: number
  to: number
  newFrom: number
  newTo: number
}

/**
 * Limits a comparison to about 50 ms. It is exceeded only when thousands of lines were reordered; then all of them
 * count as changed.
 */
const MAX_STEPS = 4_000_000

/** Returns the smallest set of changed line ranges between two texts, in order. */
export function compareLines(before: readonly string[], after: readonly string[]): LineEdit[] {
  const { isRemoved, isAdded } = new Comparison(before, after)
  const edits: LineEdit[] = []
  for (let from = 0, newFrom = 0; from < before.length || newFrom < after.length; from++, newFrom++) {
    let [to, newTo] = [from, newFrom]
    while (isRemoved[to]) to++
    while (isAdded[newTo]) newTo++
    if (to > from || newTo > newFrom) edits.push({ from, to, newFrom, newTo })
    ;[from, newFrom] = [to, newTo]
  }
  return edits
}

/** Returns the range that remains without the common first and last lines. */
export function changedPart(before: readonly string[], after: readonly string[]) {
  let [start, end, newEnd] = [0, before.length, after.length]
  while (start < end && start < newEnd && before[start] === after[start]) start++
  while (end > start && newEnd > start && before[end - 1] === after[newEnd - 1]) {
    end--
    newEnd--
  }
  return { start, end, newEnd }
}

/** Lines as numbers (equal lines have equal numbers), and their positions in the text. */
interface Lines {
  ids: Int32Array
  places: Int32Array
}

/** Myers' diff algorithm in its linear-space variant. */
class Comparison {
  readonly isRemoved: Uint8Array
  readonly isAdded: Uint8Array
  private readonly old: Lines
  private readonly new: Lines
  /** The furthest position reached on each diagonal, from the start and from the end. */
  private readonly forward: Int32Array
  private readonly backward: Int32Array
  private steps = 0

  constructor(before: readonly string[], after: readonly string[]) {
    const { start, end, newEnd } = changedPart(before, after)
    this.isRemoved = new Uint8Array(before.length).fill(1, start, end)
    this.isAdded = new Uint8Array(after.length).fill(1, start, newEnd)
    const ids = new Map<string, number>()
    const oldIds = Int32Array.from(before.slice(start, end), (line) => {
      const id = ids.get(line) ?? ids.size
      if (id === ids.size) ids.set(line, id)
      return id
    })
    const newIds = Int32Array.from(after.slice(start, newEnd), (line) => ids.get(line) ?? -1)
    const isShared = new Uint8Array(ids.size)
    for (const id of newIds) if (id >= 0) isShared[id] = 1
    // Lines that occur in only one of the texts are always changes, so they needn't be compared.
    const linesOf = (ids: Int32Array): Lines => {
      const shared = ids.map((_, at) => at).filter((at) => isShared[ids[at]!])
      return { places: shared.map((at) => start + at), ids: shared.map((at) => ids[at]!) }
    }
    this.old = linesOf(oldIds)
    this.new = linesOf(newIds)
    const room = this.old.ids.length + this.new.ids.length + 3
    this.forward = new Int32Array(room)
    this.backward = new Int32Array(room)
    this.compare(0, this.old.ids.length, 0, this.new.ids.length)
  }

  private compare(from: number, fromEnd: number, to: number, toEnd: number): void {
    const { ids: a } = this.old
    const { ids: b } = this.new
    while (from < fromEnd && to < toEnd && a[from] === b[to]) this.keep(from++, to++)
    while (from < fromEnd && to < toEnd && a[fromEnd - 1] === b[toEnd - 1]) this.keep(--fromEnd, --toEnd)
    if (from === fromEnd || to === toEnd) return
    const middle = this.middleOf(from, fromEnd, to, toEnd)
    if (!middle) return
    this.compare(from, middle[0], to, middle[1])
    this.compare(middle[0], fromEnd, middle[1], toEnd)
  }

  private keep(from: number, to: number): void {
    this.isRemoved[this.old.places[from]!] = 0
    this.isAdded[this.new.places[to]!] = 0
  }

  /** Returns the middle point of the shortest edit path, or undefined when the step limit is reached. */
  private middleOf(from: number, fromEnd: number, to: number, toEnd: number): [number, number] | undefined {
    const { forward, backward } = this
    const a = this.old.ids
    const b = this.new.ids
    const [width, height] = [fromEnd - from, toEnd - to]
    const delta = width - height
    const isOdd = delta % 2 !== 0
    const zero = height + 1
    forward[zero + 1] = 0
    backward[zero + 1] = 0
    for (let changes = 0; this.steps < MAX_STEPS; changes++) {
      // Skip diagonals outside the texts.
      const lowest = -changes + 2 * Math.max(0, changes - height)
      const highest = changes - 2 * Math.max(0, changes - width)
      this.steps += highest - lowest + 2
      for (let k = lowest; k <= highest; k += 2) {
        const isDown = k === -changes || (k !== changes && forward[zero + k - 1]! < forward[zero + k + 1]!)
        let x = isDown ? forward[zero + k + 1]! : forward[zero + k - 1]! + 1
        let y = x - k
        while (x < width && y < height && a[from + x] === b[to + y]) {
          x++
          y++
        }
        forward[zero + k] = x
        const across = delta - k
        if (isOdd && Math.abs(across) < changes && x + backward[zero + across]! >= width)
          return [from + x, to + y]
      }
      for (let k = lowest; k <= highest; k += 2) {
        const isUp = k === -changes || (k !== changes && backward[zero + k - 1]! < backward[zero + k + 1]!)
        let x = isUp ? backward[zero + k + 1]! : backward[zero + k - 1]! + 1
        let y = x - k
        while (x < width && y < height && a[fromEnd - 1 - x] === b[toEnd - 1 - y]) {
          x++
          y++
        }
        backward[zero + k] = x
        const across = delta - k
        if (!isOdd && Math.abs(across) <= changes && x + forward[zero + across]! >= width)
          return [fromEnd - x, toEnd - y]
      }
    }
    return undefined
  }
}
