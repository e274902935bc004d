/**
 * Draws request counts as columns 20 units wide, scaled so that the largest count fills 54 units.
 * Hour labels wrap at 24, so the last column's title reads 23:00 - 00:00.
 */
const twoDigits = (hour: number) => String(hour % 24).padStart(2, '0')

/** A chart with a bar for each hour of the day. */
export function Hours({ counts }: { counts: number[] }) {
  // At least 1, so that a day of zeros doesn't divide by zero.
  const most = Math.max(1, ...counts)
  return (
    <svg className="hours" viewBox="0 0 480 70" role="img" aria-label="今日各时段请求次数">
      {counts.map((count, hour) => {
        // Counts of 2 and 4 give heights of 27 and 54; a count of 0 keeps a stub of 1.
        const height = Math.max(1, (count / most) * 54)
        return (
          <g key={hour} data-used={count > 0 || undefined}>
            <title>{`${twoDigits(hour)}:00 - ${twoDigits(hour + 1)}:00：${count} 次`}</title>
            <rect x={hour * 20} y={0} width={20} height={56} fill="transparent" />
            <rect x={hour * 20 + 4} y={56 - height} width={12} height={height} rx={1} />
            <text x={hour * 20 + 10} y={67}>
              {twoDigits(hour)}
            </text>
          </g>
        )
      })}
    </svg>
  )
}
