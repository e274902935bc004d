import { Fragment } from 'react'

/** A range in a text. The end is exclusive. */
export type TextRange = readonly [start: number, end: number]

interface MarkedProps {
  text: string
  /** The ranges to highlight, in the order of the text. */
  ranges: readonly TextRange[]
}

export function Marked({ text, ranges }: MarkedProps) {
  return (
    <>
      {ranges.map(([start, end], index) => (
        <Fragment key={start}>
          {text.slice(ranges[index - 1]?.[1] ?? 0, start)}
          <mark>{text.slice(start, end)}</mark>
        </Fragment>
      ))}
      {text.slice(ranges.at(-1)?.[1] ?? 0)}
    </>
  )
}
