import { create } from 'zustand'
import { parseRecord } from '../../shared/record'
import { getSetting, setSetting, subscribeSettings } from '../storage/settingsDb'

const SETTING = 'typewriter'

/** How fast answers appear. The names are those of the stored setting. */
interface TypingSpeed {
  /** Characters per step while an answer is streaming. */
  typingNormalSpeed: number
  /** Characters per step after the answer is complete. */
  typingAcceleratedSpeed: number
  /** The time between two steps. */
  typingIntervalMs: number
}

const defaults: TypingSpeed = { typingNormalSpeed: 1.5, typingAcceleratedSpeed: 10, typingIntervalMs: 18 }

const limits: Record<keyof TypingSpeed, [least: number, most: number]> = {
  typingNormalSpeed: [0.3, 10],
  typingAcceleratedSpeed: [2, 60],
  typingIntervalMs: [3, 200],
}

export const useTypingSpeed = create<TypingSpeed>()(storedSpeed)

subscribeSettings(() => useTypingSpeed.setState(storedSpeed()))

export const changeTypingSpeed = (change: Partial<TypingSpeed>): void =>
  setSetting(SETTING, JSON.stringify({ ...useTypingSpeed.getState(), ...change }))

function storedSpeed(): TypingSpeed {
  const stored = parseRecord(getSetting(SETTING)) ?? {}
  const valueOf = (name: keyof TypingSpeed) => {
    const value = stored[name]
    const [least, most] = limits[name]
    return typeof value === 'number' ? Math.min(most, Math.max(least, value)) : defaults[name]
  }
  return {
    typingNormalSpeed: valueOf('typingNormalSpeed'),
    typingAcceleratedSpeed: valueOf('typingAcceleratedSpeed'),
    typingIntervalMs: valueOf('typingIntervalMs'),
  }
}
