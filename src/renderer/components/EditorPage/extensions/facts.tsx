import { useState } from 'react'
import { Icon } from '../../../theme/Icon'

const MAX_STARS = 5

/** Tells what to expect of an extension before it is installed. */
export const EFFECT_OF_EXTENSIONS = '在这里只有文件图标主题起作用；扩展的代码、颜色主题和语言支持不会运行。'

export function Stars({ rating }: { rating: number }) {
  const filled = Math.round(rating)
  return (
    <span className="extension-stars" role="img" aria-label={`评分 ${rating.toFixed(1)}`}>
      {'★'.repeat(filled)}
      <i>{'★'.repeat(MAX_STARS - filled)}</i>
    </span>
  )
}

/** The extension's icon, or a default one if it can't be loaded. */
export function ExtensionIcon({ address, size }: { address?: string; size: number }) {
  const [missing, setMissing] = useState('')
  return (
    <span className="extension-icon" style={{ width: size, height: size }}>
      {address && address !== missing ? (
        <img src={address} alt="" loading="lazy" draggable={false} onError={() => setMissing(address)} />
      ) : (
        <Icon name="Puzzle" size={size * 0.62} />
      )}
    </span>
  )
}
