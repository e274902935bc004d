/*
 * Shows one tip in a bubble, with its number and a button for the next. The current index lives in
 * the component's state and is also stored at each step, while closing is left to the parent.
 */
import { useState } from 'react'
import { Button, IconButton } from '../controls/buttons/Button'
import { Bubble } from './Bubble'
import { TIPS } from './lines'
import type { Place } from './place'
import { storedTip, storeTip } from './mascotStorage'

const SHAPES = [{ width: 300, shift: 226 }]

/** Shows tips one at a time, starting with the last one that was shown. */
export function Guide({ beside, onClose }: { beside?: Place; onClose(): void }) {
  // The stored index must lie within TIPS, since the lookup below doesn't check it.
  const [index, setIndex] = useState(storedTip)
  const { icon, title, text } = TIPS[index]!
  const showNext = () => {
    // Starts over after the last tip: with five tips, index 4 is followed by 0.
    const next = (index + 1) % TIPS.length
    setIndex(next)
    // Stored at once rather than on closing, so the tip is remembered however the guide
    // disappears.
    storeTip(next)
  }
  return (
    <Bubble beside={beside} shapes={SHAPES} className="mascot-guide" role="dialog" aria-label="小栖使用引导">
      <header>
        <span aria-hidden>{icon}</span>
        <h3>{title}</h3>
        <IconButton icon="X" label="关闭引导" size={14} onClick={onClose} />
      </header>
      <small>
        小栖小贴士 · {index + 1}/{TIPS.length}
      </small>
      <p>{text}</p>
      <footer>
        <Button kind="quiet" onClick={showNext}>
          下一条
        </Button>
        <Button kind="primary" onClick={onClose}>
          知道了
        </Button>
      </footer>
    </Bubble>
  )
}
