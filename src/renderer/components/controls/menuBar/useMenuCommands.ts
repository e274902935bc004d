import { useEffect, useEffectEvent } from 'react'

export type MenuCommand = (extra: Record<string, unknown>) => unknown

/** Runs commands that the menu sends, while `isOn` is true. Unknown ids are ignored. */
export function useMenuCommands(commands: Readonly<Record<string, MenuCommand>>, isOn = true): void {
  const run = useEffectEvent((action: string, extra: Record<string, unknown>) => {
    if (isOn && Object.hasOwn(commands, action)) void commands[action]?.(extra)
  })
  useEffect(() => window.hostApi?.menu.onAction((action, extra) => run(action, extra)), [])
}
