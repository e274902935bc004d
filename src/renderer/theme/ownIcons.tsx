/*
 * Draws the icons that are made here instead of being imported from lucide. Each is a set of
 * shapes on a 24 by 24 grid, which outline wraps in a common svg element, so size, line style and
 * colour are handled in one place.
 */
import type { ReactNode } from 'react'

interface OwnIconProps {
  size?: number | string
  className?: string
}

/**
 * Is called once for each icon while the module loads. Calling it during a render would create a
 * new component type each time, and React would mount the icon again. Shapes inherit the stroke
 * and the missing fill unless they set their own, and currentColor makes them follow the text
 * colour.
 */
function outline(drawing: ReactNode) {
  return function OwnIcon({ size = 16, className }: OwnIconProps) {
    return (
      <svg
        width={size}
        height={size}
        viewBox="0 0 24 24"
        fill="none"
        stroke="currentColor"
        strokeWidth={1.5}
        strokeLinecap="round"
        strokeLinejoin="round"
        className={className}
        aria-hidden
      >
        {drawing}
      </svg>
    )
  }
}

/**
 * The two sides mirror each other around x = 12, so paired x values add up to 24, such as 5 and 19
 * or 9 and 15. Change both when moving one.
 */
export const Sloth = outline(
  <>
    <path d="M12 3.5c4.4 0 7.5 2.9 7.5 7s-3.1 6.8-7.5 6.8-7.5-2.7-7.5-6.8 3.1-7 7.5-7Z" />
    <path d="M5 8.2c-1.3-.3-2-1.3-1.6-2.5M19 8.2c1.3-.3 2-1.3 1.6-2.5" />
    <path
      d="M7 10.6c.6-1.5 1.9-2 3-1.3.8.6.6 1.8-.3 2.4-1 .7-2.1 1.6-3 1M17 10.6c-.6-1.5-1.9-2-3-1.3-.8.6-.6 1.8.3 2.4 1 .7 2.1 1.6 3 1"
      fill="currentColor"
      fillOpacity={0.15}
      stroke="none"
    />
    <circle cx="9" cy="10.6" r=".6" fill="currentColor" />
    <circle cx="15" cy="10.6" r=".6" fill="currentColor" />
    <path d="M11.2 12.6h1.6l-.8.8-.8-.8Z" fill="currentColor" fillOpacity={0.6} />
    <path d="M9.8 14.6c1.2 1 3.2 1 4.4 0" />
    <path d="M6.8 16c-1.6 1-2.6 2.5-2.8 4.5M17.2 16c1.6 1 2.6 2.5 2.8 4.5" />
  </>,
)

/**
 * The body spans x from 5 to 19 (5 + 14), which is where the side pieces begin; they must move
 * with it.
 */
export const AiRobot = outline(
  <>
    <rect x="5" y="7.5" width="14" height="11.5" rx="4" fill="currentColor" fillOpacity={0.08} />
    <path d="M12 7.5V4.8" />
    <circle cx="12" cy="3.6" r="1.1" fill="currentColor" fillOpacity={0.4} />
    <circle cx="9.3" cy="12.3" r=".9" fill="currentColor" />
    <circle cx="14.7" cy="12.3" r=".9" fill="currentColor" />
    <path d="M9.8 15.6c1.3.9 3.1.9 4.4 0" />
    <path d="M5 11.5H3.6v3.2H5M19 11.5h1.4v3.2H19" />
  </>,
)

/**
 * The stand starts at y = 16.2, 4 units to either side of the centre, where the ball's edge lies
 * at about 15.7, so it begins just below the ball.
 */
export const CrystalBall = outline(
  <>
    <circle cx="12" cy="10" r="7" fill="currentColor" fillOpacity={0.08} />
    <path d="M8.5 9c.4-1.6 1.6-2.7 3.2-3M8 16.2 6.5 20.5h11L16 16.2" />
  </>,
)
