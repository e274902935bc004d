/*
 * Connects the mascot's place, speech, hearts, guide and menu, each of which has its own hook. The
 * place decides whether the dog is drawn freely or in the menu bar, and the bubbles follow that
 * choice. Clicks, drags, tools and menu items lead to a few actions, which mostly end in a call of
 * `speak`. The guide takes precedence over speech, so the two bubbles don't show together.
 */
import { useRef, useState, type CSSProperties } from 'react'
import { showMascot, useMascotShown } from '../../stores/mascot'
import { ContextMenu } from '../controls/overlays/ContextMenu'
import { MenuItem } from '../controls/overlays/Menu'
import { showToast } from '../controls/overlays/Toast'
import { Bubble } from './Bubble'
import { Dog } from './dog/Dog'
import { Guide } from './Guide'
import { wasRemembered, remember } from './mascotStorage'
import { useClickThrough } from './useClickThrough'
import { useDragging } from './useDragging'
import { useGuide } from './useGuide'
import { useHearts } from './useHearts'
import { useGestures } from './dog/useGestures'
import { usePlace } from './usePlace'
import { useSmallTalk, useSpeech } from './useSpeech'
import './mascot.css'

/**
 * Feeding again within this time has no effect.
 */
const DIGESTS_MS = 1600
const SPEECH_SHAPES = [
  { width: 240, shift: 166 },
  { width: 126, shift: 52 }, // fits beside a conversation
]
/** The pointer's position on the mascot when it is dragged out of the menu bar. */
const HEAD = { x: 49, y: 53 }

/**
 * The mascot 小栖, a dog in the corner. It tells how tasks have ended, and gives tips. Where it would cover a
 * work area, it moves into the menu bar until there is room again.
 */
export const Mascot = () => (useMascotShown() ? <ShownMascot /> : null)

/**
 * Separate from Mascot so that these hooks run only while the mascot is shown. Hiding it unmounts
 * this component and discards its state, such as an open menu.
 */
function ShownMascot() {
  // Serves as both the menu's position and its open state: undefined means closed.
  const [menuAt, setMenuAt] = useState<{ clientX: number; clientY: number }>()
  const { place, isInWay, move, drop, goHome } = usePlace()
  const { text, speak } = useSpeech()
  const [hearts, burst] = useHearts()
  // A ref, because a change of this time doesn't need a new rendering.
  const lastFed = useRef(0)
  const all = useRef<HTMLDivElement>(null)
  const dog = useRef<HTMLButtonElement>(null)
  const isClickThrough = useClickThrough(all)
  useGestures(dog)
  const click = () => speak('click')
  const hide = () => {
    showMascot(false)
    showToast('在「设置 → 系统设置」里可以再请小栖出来')
  }
  // Clicks by pointer are left to the `onClick` given here. The button's own handler accepts only
  // a `detail` of 0, which a key press has, so that one click isn't answered twice.
  const [isDragging, dragProps] = useDragging({
    // In the menu bar the dog isn't drawn at `place`, so the drag starts from the pointer instead:
    // a pointer at (400, 20) gives (351, -33), which puts the head under it.
    placeAt: ({ x, y }) => (isInWay ? { x: x - HEAD.x, y: y - HEAD.y } : place),
    onMove: move,
    onDrop(place) {
      const stays = drop(place)
      if (!stays) return speak('inWay')
      // Must be read before `remember` below, or the line for the first move would never be
      // spoken.
      speak(wasRemembered('dragged') ? 'move' : 'firstMove')
      remember('dragged')
    },
    onClick: click,
  })
  // During a drag the dog leaves the bar even if its place is in the way, so that it can follow
  // the pointer.
  const isInBar = isInWay && !isDragging
  const [isGuideOpen, toggleGuide] = useGuide()
  // Small talk is enabled only while no bubble is open, neither speech nor guide.
  useSmallTalk(!text && !isGuideOpen, speak)

  // The hearts also set `data-happy` on the mascot until the last of them is gone.
  const pet = () => {
    burst()
    speak('pet')
  }
  const feed = () => {
    // The initial 0 lets the first feeding through. A rejected one doesn't update the time, so
    // quick repeated clicks can't extend the wait.
    if (Date.now() - lastFed.current < DIGESTS_MS) return
    lastFed.current = Date.now()
    burst()
    speak('feed')
  }
  const returnHome = () => {
    goHome()
    speak('home')
  }

  // Without a place, Bubble puts itself at the menu bar.
  const beside = isInBar ? undefined : place
  return (
    <div
      ref={all}
      className="mascot"
      data-in-bar={isInBar || undefined}
      data-lets-through={isClickThrough || undefined}
      data-happy={hearts.length > 0 || undefined}
      style={{ '--x': `${place.x}px`, '--y': `${place.y}px` } as CSSProperties}
      onMouseDown={(event) => event.preventDefault()} // keeps the focus in the text field
    >
      <button
        ref={dog}
        type="button"
        className="mascot-dog"
        aria-label="小栖"
        {...dragProps}
        onClick={({ detail }) => detail === 0 && click()} // pressed by keyboard
        onDoubleClick={pet}
        onContextMenu={(event) => {
          // Keeps the system's own context menu from opening over this one.
          event.preventDefault()
          setMenuAt({ clientX: event.clientX, clientY: event.clientY })
        }}
      >
        <Dog />
      </button>
      {!isInBar && (
        <>
          <div className="mascot-tools">
            <button type="button" aria-label="小栖使用引导" aria-expanded={isGuideOpen} onClick={toggleGuide}>
              💡
            </button>
            <button type="button" aria-label="投喂小栖" onClick={feed}>
              🍖
            </button>
            <button type="button" aria-label="隐藏小栖" title="隐藏小栖（右键小狗有更多玩法）" onClick={hide}>
              ✕
            </button>
          </div>
          <div className="mascot-hearts" aria-hidden>
            {hearts.map((id) => (
              <span key={id}>{id % 2 ? '❤️' : '💛'}</span>
            ))}
          </div>
        </>
      )}
      {isGuideOpen && <Guide beside={beside} onClose={toggleGuide} />}
      {!isGuideOpen && text && (
        <Bubble beside={beside} shapes={SPEECH_SHAPES} className="mascot-speech" role="status">
          {text}
        </Bubble>
      )}
      {menuAt && (
        <ContextMenu at={menuAt} label="小栖互动菜单" onClose={() => setMenuAt(undefined)}>
          <MenuItem label="🤚 摸摸头" onChoose={pet} />
          <MenuItem label="🍖 投喂" onChoose={feed} />
          <MenuItem label="💬 说句话" onChoose={() => speak('click')} />
          <MenuItem label="🏠 回到原位" onChoose={returnHome} />
          <hr />
          <MenuItem label="💡 使用贴士" onChoose={toggleGuide} />
          <MenuItem label="✕ 隐藏小栖" isDanger onChoose={hide} />
        </ContextMenu>
      )}
    </div>
  )
}
