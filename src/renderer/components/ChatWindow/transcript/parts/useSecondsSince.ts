import { useEffect, useRef, useState } from 'react'

/** Returns the seconds since a time, updated every second while `isRunning`. */
export function useSecondsSince(start: number, isRunning: boolean): number {
  const [now, setNow] = useState(Date.now)
  useEffect(() => {
    if (!isRunning) return undefined
    const timer = setInterval(() => setNow(Date.now()), 1000)
    return () => clearInterval(timer)
  }, [isRunning])
  return Math.max(0, Math.floor((now - start) / 1000))
}

/** Returns the seconds since a value has last changed, while `isRunning`. */
export function useSilence(value: unknown, isRunning: boolean): number {
  const [seconds, setSeconds] = useState(0)
  const latest = useRef({ value, since: 0 })
  useEffect(() => {
    latest.current = { value, since: Date.now() }
  }, [value])
  useEffect(() => {
    if (!isRunning) return undefined
    const count = () => setSeconds(Math.floor((Date.now() - latest.current.since) / 1000))
    const timer = setInterval(count, 1000)
    return () => clearInterval(timer)
  }, [isRunning])
  return seconds
}
