/**
 * Where a text holds the letters that were typed, in their order: side by side if it does, else at the beginnings of
 * its words, else anywhere. Undefined when it lacks one.
 */
export function fuzzyMatch(text: string, query: string): number[] | undefined {
  const letters = text.toLowerCase()
  const wanted = query.toLowerCase()
  const at = letters.indexOf(wanted)
  if (at < 0) {
    const places = anywhere(letters, wanted) // the quickest to tell that there are none
    return places && (atWords(text, letters, wanted) ?? places)
  }
  const places: number[] = []
  for (let place = at; place < at + wanted.length; place++) places.push(place)
  return places
}

/** The higher, the better a text fits. `positions` are those of `fuzzyMatch`. */
export function fuzzyScore(text: string, query: string, positions: number[]): number {
  let score = -0.2 * text.length
  if (positions[0] === 0 && positions.at(-1) === query.length - 1)
    score += text.length === query.length ? 300 : 120
  for (let index = 0; index < positions.length; index++) {
    const place = positions[index]!
    if (index > 0 && place === positions[index - 1]! + 1) score += 8
    else if (place > 0 && beginsWord(text, place)) score += 12
  }
  return score
}

function anywhere(letters: string, wanted: string): number[] | undefined {
  const places: number[] = []
  let place = -1
  for (const letter of wanted) {
    place = letters.indexOf(letter, place + 1)
    if (place < 0) return undefined
    places.push(place)
  }
  return places
}

/** Each letter follows the one before it or begins a word. */
function atWords(text: string, letters: string, wanted: string): number[] | undefined {
  const places: number[] = []
  for (let place = 0; place < letters.length && places.length < wanted.length; place++) {
    if (letters[place] !== wanted[places.length]) continue
    if (places.at(-1) === place - 1 || beginsWord(text, place)) places.push(place)
  }
  return places.length === wanted.length ? places : undefined
}

/** "orderItem", "order-item" and "order2" have two words each. */
function beginsWord(text: string, place: number): boolean {
  const kind = kindOf(text.charCodeAt(place))
  const before = place > 0 ? kindOf(text.charCodeAt(place - 1)) : 'sign'
  return kind !== before && kind !== 'sign' && (kind !== 'letter' || before === 'sign')
}

function kindOf(code: number): 'capital' | 'letter' | 'digit' | 'sign' {
  if (code >= 97 && code <= 122) return 'letter'
  if (code >= 65 && code <= 90) return 'capital'
  if (code >= 48 && code <= 57) return 'digit'
  return code < 128 ? 'sign' : 'letter'
}
