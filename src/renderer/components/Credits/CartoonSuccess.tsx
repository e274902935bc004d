/*
 * Shows a success message with a drawn coin, falling confetti and an optional button. It has no
 * state: fall computes each piece's position, colour and timing from its index, so the pattern is
 * the same on each render.
 */
import type { CSSProperties } from 'react'
import { Button } from '../controls/buttons/Button'
import './cartoonSuccess.css'

/**
 * Horizontal positions in percent, which also serve as React keys and so must differ. There are 12
 * because the formulas take indexes modulo 12: multiplied by 5 or 7, the indexes 0 to 11 still
 * give each remainder once, but in a scattered order.
 */
const CONFETTI = [6, 14, 22, 30, 38, 47, 55, 63, 71, 79, 87, 94]
const COLOURS = ['#f59e0b', '#6366f1', '#22c55e', '#ec4899']

interface CartoonSuccessProps {
  title: string
  /**
   * Without a description its paragraph is left out.
   */
  desc?: string
  buttonText?: string
  /**
   * Without this callback there is no button.
   */
  onClose?(): void
}

/** A success message with a smiling coin and confetti. */
export function CartoonSuccess({ title, desc, buttonText = '完成', onClose }: CartoonSuccessProps) {
  // The pieces at 0, 3, 5, 8 and 10 become dots, as their remainders are below 5. Piece 1 starts
  // after 5 × 1.5 / 11 ≈ 0.68 s and falls for 2.6 + 7 × 0.8 / 11 ≈ 3.1 s.
  return (
    <div className="success" role="status">
      {CONFETTI.map((left, at) => (
        <i
          key={left}
          className="success-confetti"
          data-dot={(at * 5) % 12 < 5 || undefined}
          style={fall(left, at)}
        />
      ))}
      <div className="success-coin" aria-hidden>
        <i />
        <svg viewBox="0 0 128 128" width={128} height={128}>
          <circle cx="64" cy="64" r="56" fill="#fbbf24" stroke="#d97706" strokeWidth="5" />
          <circle className="success-ring" cx="64" cy="64" r="45" />
          <g fill="#78350f">
            <ellipse cx="48" cy="57" rx="5" ry="7" />
            <ellipse cx="80" cy="57" rx="5" ry="7" />
          </g>
          <path d="M46 74q18 18 36 0" fill="none" stroke="#78350f" strokeWidth="5" strokeLinecap="round" />
          <g fill="#fb7185" opacity="0.5">
            <circle cx="38" cy="72" r="6" />
            <circle cx="90" cy="72" r="6" />
          </g>
        </svg>
        {['✦', '✦', '✦'].map((star, at) => (
          // oxlint-disable-next-line react/no-array-index-key
          <b key={at}>{star}</b>
        ))}
      </div>
      <h3>{title}</h3>
      {desc && <p>{desc}</p>}
      {onClose && (
        <Button kind="primary" onClick={onClose}>
          {buttonText}
        </Button>
      )}
    </div>
  )
}

/** Distributes the start of the animations over 1.5 s and their duration between 2.6 and 3.4 s. */
const fall = (left: number, at: number): CSSProperties => ({
  left: `${left}%`,
  background: COLOURS[at % COLOURS.length],
  animationDelay: `${((at * 5) % 12) * (1.5 / 11)}s`,
  animationDuration: `${2.6 + ((at * 7) % 12) * (0.8 / 11)}s`,
})
