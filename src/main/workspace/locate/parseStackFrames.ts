/** One place that an error text names. */
export interface StackFrame {
  filePath: string
  func?: string
}

const plain = (path: string) => path.replace(/(?::\d+){1,2}$/, '').replace(/^\/+/, '')

const forms: [RegExp, (found: RegExpMatchArray) => StackFrame][] = [
  [
    /File "([^"\n]+)", line \d+(?:, in ([\w.<>]+))?/g,
    ([, path = '', func]) => ({ filePath: plain(path), ...(func && { func }) }),
  ],
  [
    /\bat\s+(?:async\s+)?(?:([\w$.<>]+)\s+(?:\[as \w+\]\s+)?\()?(?:file:\/\/)?([^\s()]+\.[cm]?[jt]sx?):\d+:\d+\)?/g,
    ([, func, path = '']) => ({ filePath: plain(path), ...(func && { func }) }),
  ],
  [
    /\bat\s+((?:[\w$]+\.)+)([\w$<>]+)\((\w+\.(?:java|kt)):\d+\)/g,
    ([, qualified = '', method = '', name = '']) => {
      const folders = qualified.split('.').slice(0, -2)
      return { filePath: [...folders, name].join('/'), func: qualified + method }
    },
  ],
  [/^\s*([\w./-]+\.go):\d+/gm, ([, path = '']) => ({ filePath: plain(path) })],
]

export function parseStackFrames(text: string): StackFrame[] {
  return forms.flatMap(([pattern, read]) => [...text.matchAll(pattern)].map(read))
}
