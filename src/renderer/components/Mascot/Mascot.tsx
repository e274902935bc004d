import { useRef, useState, type CSSProperties } from 'react'
import { ContextMenu } from '../controls/overlays/ContextMenu'
import { MenuItem } from '../controls/overlays/Menu'
import { Bubble } from './Bubble'
import { Dog } from './dog/Dog'
import { Guide } from './Guide'
import { isTrue, remember } from './remembered'
import { useDragging } from './useDragging'
import { useGuide } from './useGuide'
import { useHearts } from './useHearts'
import { useLiveliness } from './dog/useLiveliness'
import { usePlace } from './usePlace'
import { useSmallTalk, useSpeech } from './useSpeech'
import './mascot.css'

const DIGESTS_MS = 1600
const SPEECH_SHAPES = [
  { width: 240, shift: 104 },
  { width: 126, shift: -16 }, // beside a conversation
]
/** Where the pointer holds it that takes it out of the menu bar. */
const HEAD = { x: 88, y: 86 }

/**
 * 小栖, the dog in the corner: keeps company, tells how tasks have ended, and gives tips. Where it would cover what is
 * worked in, it looks out of the menu bar until there is room again.
 */
export function Mascot() {
  const [isHidden, setHidden] = useState(() => isTrue('hidden'))
  const [menuAt, setMenuAt] = useState<{ clientX: number; clientY: number }>()
  const { place, isInWay, move, drop, goHome } = usePlace()
  const { text, speak } = useSpeech()
  const [hearts, burst] = useHearts()
  const lastFed = useRef(0)
  const dog = useRef<HTMLButtonElement>(null)
  useLiveliness(dog)

  const hide = (isHidden: boolean) => {
    remember('hidden', isHidden)
    setHidden(isHidden)
  }
  const click = () => (isHidden ? hide(false) : speak('click'))
  const [isDragging, dragProps] = useDragging({
    placeAt: ({ x, y }) => (isInWay ? { x: x - HEAD.x, y: y - HEAD.y } : place),
    onMove: move,
    onDrop(place) {
      const stays = drop(place)
      if (isHidden) return
      if (!stays) return speak('inWay')
      speak(isTrue('dragged') ? 'move' : 'firstMove')
      remember('dragged')
    },
    onClick: click,
  })
  const isInBar = isInWay && !isDragging
  const stands = !isHidden && !isInBar
  const [isGuideOpen, toggleGuide] = useGuide(stands)
  useSmallTalk(isHidden, !text && !isGuideOpen, speak)

  const pet = () => {
    burst()
    speak('pet')
  }
  const feed = () => {
    if (Date.now() - lastFed.current < DIGESTS_MS) return
    lastFed.current = Date.now()
    burst()
    speak('feed')
  }
  const returnHome = () => {
    goHome()
    speak('home')
  }

  const beside = isInBar ? undefined : place
  return (
    <div
      className="mascot"
      data-in-bar={isInBar || undefined}
      data-hidden={isHidden || undefined}
      data-happy={(!isHidden && hearts.length > 0) || undefined}
      style={{ '--x': `${place.x}px`, '--y': `${place.y}px` } as CSSProperties}
      onMouseDown={(event) => event.preventDefault()} // the text field keeps its focus
    >
      <button
        ref={dog}
        type="button"
        className="mascot-dog"
        aria-label={isHidden ? '重新召唤小栖' : '小栖'}
        title={isHidden ? '召唤小栖（可拖动到喜欢的位置）' : undefined}
        {...dragProps}
        onClick={({ detail }) => detail === 0 && click()} // by a key
        onDoubleClick={() => isHidden || pet()}
        onContextMenu={(event) => {
          event.preventDefault()
          if (!isHidden) setMenuAt({ clientX: event.clientX, clientY: event.clientY })
        }}
      >
        <Dog />
      </button>
      {stands && (
        <>
          <div className="mascot-tools">
            <button type="button" aria-label="小栖使用引导" aria-expanded={isGuideOpen} onClick={toggleGuide}>
              💡
            </button>
            <button type="button" aria-label="投喂小栖" onClick={feed}>
              🍖
            </button>
            <button
              type="button"
              aria-label="隐藏小栖"
              title="隐藏小栖（右键小狗有更多玩法）"
              onClick={() => hide(true)}
            >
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
      {!isHidden && isGuideOpen && <Guide beside={beside} onClose={toggleGuide} />}
      {!isHidden && !isGuideOpen && text && (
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
          <MenuItem label="✕ 隐藏小栖" isDanger onChoose={() => hide(true)} />
        </ContextMenu>
      )}
    </div>
  )
}
