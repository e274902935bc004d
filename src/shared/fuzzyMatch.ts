/**
 * Finds the typed letters in a text, in their order: preferably side by side, else at the beginnings of words, else
 * anywhere. Returns their positions, or undefined when a letter is missing.
 */
export function fuzzyMatch(text: string, query: string): number[] | undefined {
  const letters = text.toLowerCase()
  const wanted = query.toLowerCase()
  const at = letters.indexOf(wanted)
  if (at < 0) {
    const places = matchAnywhere(letters, wanted) // quickly rules out texts without a match
    return places && (matchAtWordStarts(text, letters, wanted) ?? places)
  }
  const places: number[] = []
  for (let place = at; place < at + wanted.length; place++) places.push(place)
  return places
}

/** Returns how well a text matches; a higher score is better. `positions` is the result of `fuzzyMatch`. */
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

function matchAnywhere(letters: string, wanted: string): number[] | undefined {
  const places: number[] = []
  let place = -1
  for (const letter of wanted) {
    place = letters.indexOf(letter, place + 1)
    if (place < 0) return undefined
    places.push(place)
  }
  return places
}

/** Finds letters that each follow the previous one directly or begin a word. */
function matchAtWordStarts(text: string, letters: string, wanted: string): number[] | undefined {
  const places: number[] = []
  for (let place = 0; place < letters.length && places.length < wanted.length; place++) {
    if (letters[place] !== wanted[places.length]) continue
    if (places.at(-1) === place - 1 || beginsWord(text, place)) places.push(place)
  }
  return places.length === wanted.length ? places : undefined
}

/** Returns whether a word begins at this position. "orderItem", "order-item" and "order2" have two words each. */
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
