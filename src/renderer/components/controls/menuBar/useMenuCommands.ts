import { useEffect, useEffectEvent } from 'react'

export type MenuCommand = (extra: Record<string, unknown>) => unknown

/** Answers what the menu sends, while `isOn`; ids that are not among the commands mean nothing here. */
export function useMenuCommands(commands: Readonly<Record<string, MenuCommand>>, isOn = true): void {
  const run = useEffectEvent((action: string, extra: Record<string, unknown>) => {
    if (isOn && Object.hasOwn(commands, action)) void commands[action]?.(extra)
  })
  useEffect(() => window.hostApi?.menu.onAction((action, extra) => run(action, extra)), [])
}
