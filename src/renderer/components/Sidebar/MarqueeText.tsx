import type { PointerEvent } from 'react'

const SPARE_PX = 4

/** A line of text that scrolls on hover if it is cut off. */
export function MarqueeText({ text }: { text: string }) {
  const start = ({ currentTarget: line }: PointerEvent<HTMLElement>) => {
    const overflow = line.scrollWidth - line.clientWidth
    if (overflow <= 2) return
    line.style.setProperty('--marquee-shift', `${-(overflow + SPARE_PX)}px`)
    line.classList.add('marquee-run')
  }
  return (
    <span
      className="marquee"
      onPointerEnter={start}
      onPointerLeave={({ currentTarget }) => currentTarget.classList.remove('marquee-run')}
    >
      <span className="marquee-text">{text}</span>
    </span>
  )
}
