import { lazy, type ComponentType } from 'react'
import { onPageEvent } from './pageEvents'

const firstView = new Promise<void>((isShown) => onPageEvent('app-ready', () => isShown()))

/**
 * Creates a component that isn't part of the first view. Its code
 * is loaded when the page is idle, or when it is first rendered.
 */
export function lazyPart<Props extends object>(load: () => Promise<ComponentType<Props>>) {
  void firstView.then(() => requestIdleCallback(() => void load().catch(() => {})))
  return lazy(async () => ({ default: await load() }))
}
