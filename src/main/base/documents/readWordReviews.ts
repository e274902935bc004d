import { readXml } from './readXml'
import { by, describeComment, quote } from './reviews'

/** Longer quotations of text that also stands in the document are shortened. */
const longestQuote = 40

interface Review {
  describe(): string | undefined
}

/** What an author has changed at one place. */
interface Change extends Review {
  deleted: string
  inserted: string
}

interface WordComment extends Review {
  text: string
  author?: string
  isResolved?: boolean
  /** The text that the comment refers to. */
  place: string
}

/** A tracked change around some text. */
interface Mark {
  kind: 'inserted' | 'deleted'
  author: string
  /** Whether the text was moved. */
  isMoved: boolean
}

const markKinds: Record<string, Mark['kind']> = {
  'w:ins': 'inserted',
  'w:moveTo': 'inserted',
  'w:del': 'deleted',
  'w:moveFrom': 'deleted',
}

/**
 * Describes the tracked changes and comments of a Word file, in the order of the text.
 * @param parts the XML of the document, its headers, footers and notes
 * @param comments the XML of the comments
 * @param states the XML that tells which comments are resolved
 */
export function readWordReviews(parts: Iterable<string>, comments: string, states: string): string[] {
  const found = readComments(comments, states)
  const reviews = [...parts].flatMap((xml) =>
    found.size > 0 || /<w:(?:ins|del|moveFrom|moveTo) /.test(xml) ? new ReviewReader(found).read(xml) : [],
  )
  return [...new Set(reviews)].flatMap((review) => review.describe() ?? [])
}

function readComments(xml: string, states: string): Map<string | undefined, WordComment> {
  const resolved = new Set(
    [...readXml(states)].flatMap((piece) =>
      piece.kind === 'open' && piece.attribute('w15:done') === '1' ? [piece.attribute('w15:paraId')] : [],
    ),
  )
  const comments = new Map<string | undefined, WordComment>()
  let comment: WordComment | undefined
  for (const piece of readXml(xml)) {
    if (piece.kind === 'text') {
      if (comment) comment.text += piece.text
    } else if (piece.kind === 'close') {
      if (piece.name === 'w:p' && comment) comment.text += '\n'
    } else if (piece.name === 'w:comment') {
      comment = {
        text: '',
        place: '',
        author: piece.attribute('w:author'),
        describe() {
          return describeComment({ ...this, place: this.place.trim() && quote(this.place, longestQuote) })
        },
      }
      comments.set(piece.attribute('w:id'), comment)
    } else if (piece.name === 'w:p' && comment && resolved.has(piece.attribute('w14:paraId')))
      comment.isResolved = true
  }
  return comments
}

class ReviewReader {
  private readonly reviews: Review[] = []
  /** The tracked changes around the current text. */
  private readonly marks: Mark[] = []
  /** The tracked changes of the ends of the open paragraphs. */
  private readonly paragraphs: Mark[][] = []
  private readonly openComments = new Set<WordComment>()
  /** The changes that the next text may continue, by author. */
  private readonly openChanges = new Map<string, Change>()

  constructor(private readonly comments: Map<string | undefined, WordComment>) {}

  read(xml: string): Review[] {
    let isInProperties = false
    let isText = false
    let copies = 0
    for (const piece of readXml(xml)) {
      if (piece.kind === 'text') {
        if (isText) this.add(piece.text, this.marks)
        continue
      }
      const { name, attribute } = piece
      const isOpen = piece.kind === 'open'
      if (name === 'mc:Fallback') copies += isOpen ? 1 : -1 // a copy of a drawing for older programs
      if (copies > 0) continue
      const kind = markKinds[name]
      if (name === 'w:t' || name === 'w:delText') isText = isOpen
      else if (name === 'w:pPr') isInProperties = isOpen
      else if (name === 'w:p') {
        if (isOpen) this.paragraphs.push([])
        else this.add('\n', this.paragraphs.pop() ?? [])
      } else if (kind) {
        const mark = { kind, author: attribute('w:author') ?? '', isMoved: name.startsWith('w:move') }
        if (isInProperties) {
          if (isOpen) this.paragraphs.at(-1)?.push(mark)
        } else if (isOpen) this.marks.push(mark)
        else this.marks.pop()
      } else if (isOpen && (name === 'w:tab' || name === 'w:br') && !isInProperties) this.add(' ', this.marks)
      else if (name.startsWith('w:comment')) this.readCommentMark(name, attribute('w:id'), isOpen)
    }
    return this.reviews
  }

  private readCommentMark(name: string, id: string | undefined, isOpen: boolean): void {
    const comment = this.comments.get(id)
    if (!comment || !isOpen) return
    if (name === 'w:commentRangeEnd') this.openComments.delete(comment)
    else this.reviews.push(comment)
    if (name === 'w:commentRangeStart') this.openComments.add(comment)
  }

  private add(text: string, marks: readonly Mark[]): void {
    const isDeleted = marks.some(({ kind }) => kind === 'deleted')
    if (!isDeleted) {
      for (const comment of this.openComments) comment.place += text
      // What others have inserted into a change doesn't end it.
      if (marks.length === 0) this.openChanges.clear()
    }
    const insertion = marks.findLast(({ kind }) => kind === 'inserted')
    for (const mark of marks) {
      const { kind, author, isMoved } = mark
      if (kind === 'inserted' && mark !== insertion) continue // an insertion inside of another one has its own author
      // What somebody has inserted and deleted again is no change.
      if (marks.some((other) => other.author === author && other.kind !== kind)) continue
      let change = this.openChanges.get(author)
      if (!change) {
        change = { deleted: '', inserted: '', describe: () => describeChange(change!, author, isMoved) }
        this.openChanges.set(author, change)
        this.reviews.push(change)
      }
      change[kind] += text
    }
  }
}

function describeChange({ deleted, inserted }: Change, author: string, isMoved: boolean): string | undefined {
  const [hasDeleted, hasInserted] = [deleted.trim(), inserted.trim()]
  if (isMoved) return hasInserted ? `${by(author)}移动${quote(inserted, longestQuote)}` : undefined
  if (hasDeleted && hasInserted) return `${by(author)}把${quote(deleted)}改成${quote(inserted)}`
  if (hasDeleted) return `${by(author)}删去${quote(deleted)}`
  return hasInserted ? `${by(author)}增加${quote(inserted, longestQuote)}` : undefined
}
