import type { HostApi, HostFacts } from '../shared/hostApi/hostApi'
import type { Unsubscribe } from '../shared/result'

type Listener = (...values: unknown[]) => void

export interface Channel {
  call(operation: string, args: unknown[]): Promise<unknown>
  subscribe(event: string, listener: Listener): Unsubscribe
}

/**
 * Creates `hostApi`. No list of names is needed: the path of a member, such as "workspace.readFile", is the
 * operation's name.
 */
export function createHostApi(known: HostFacts & Pick<HostApi, 'pathOfFile'>, channel: Channel): HostApi {
  const member = (path: string[], known: object = {}): unknown => {
    const members = new Map<string, unknown>(Object.entries(known)) // the same object each time, for hooks
    return new Proxy(() => {}, {
      get(_, name) {
        if (typeof name === 'symbol' || name === 'then') return undefined // `await` must not treat it as a promise
        if (!members.has(name)) members.set(name, member([...path, name]))
        return members.get(name)
      },
      apply: (_, __, args: unknown[]) =>
        /^on[A-Z]/.test(path.at(-1) ?? '')
          ? channel.subscribe(path.join('.'), args[0] as Listener)
          : channel.call(path.join('.'), args),
    })
  }
  return member([], known) as HostApi
}
