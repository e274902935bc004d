/*
 * Offers three sliders for one shared set of typing speeds. Each sends back an object with just
 * the field it changes, and the new value returns through useTypingSpeed to move the slider, its
 * number and the filled part of its track. Nothing is kept locally, so a change takes effect while
 * the slider is being dragged.
 */
import { useId, type CSSProperties } from 'react'
import { changeTypingSpeed, useTypingSpeed } from '../../stores/typingSpeed'
import { Card } from '../controls/layout/Card'

/** Settings for the speed at which answers appear. */
export function TypewriterTab() {
  const { typingNormalSpeed, typingAcceleratedSpeed, typingIntervalMs } = useTypingSpeed()
  return (
    <Card title="打字机速度">
      <p className="typing-note">调整 AI 消息的打字机显示速度。</p>
      <TypingSpeedSlider
        label="普通显示速度"
        description="逐字显示的速度（字符/帧）"
        min={0.3}
        max={6}
        step={0.1}
        value={typingNormalSpeed}
        onChange={(typingNormalSpeed) => changeTypingSpeed({ typingNormalSpeed })}
      />
      <TypingSpeedSlider
        label="加速显示速度"
        description="内容完整后的快速填充速度（字符/帧）"
        min={2}
        max={40}
        step={1}
        value={typingAcceleratedSpeed}
        onChange={(typingAcceleratedSpeed) => changeTypingSpeed({ typingAcceleratedSpeed })}
      />
      <TypingSpeedSlider
        label="逐字间隔"
        description="每帧之间的间隔（毫秒），越小越快"
        min={3}
        max={100}
        step={1}
        value={typingIntervalMs}
        onChange={(typingIntervalMs) => changeTypingSpeed({ typingIntervalMs })}
      />
    </Card>
  )
}

interface TypingSpeedSliderProps {
  label: string
  description: string
  min: number
  max: number
  step: number
  value: number
  onChange(value: number): void
}

/**
 * The properties left in range, which are min, max, step and value, are spread onto the input
 * together. A property added to the interface also ends up there unless it is taken out here.
 */
function TypingSpeedSlider({ label, description, onChange, ...range }: TypingSpeedSliderProps) {
  const id = useId()
  const { value, min, max } = range
  // The share of the track left of the handle: 3.15 between 0.3 and 6 gives 2.85 / 5.7, so 50%. It
  // needs max to be greater than min. The cast is there because CSSProperties doesn't know custom
  // properties.
  const filled = { '--filled': `${((value - min) / (max - min)) * 100}%` } as CSSProperties
  return (
    <div className="typing-speed">
      <label htmlFor={id}>{label}</label>
      <output htmlFor={id}>{value}</output>
      <small>{description}</small>
      <input
        id={id}
        type="range"
        style={filled}
        {...range}
        onChange={({ target }) => onChange(target.valueAsNumber)}
      />
    </div>
  )
}
