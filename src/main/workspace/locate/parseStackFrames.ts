/** One place that an error text names. */
export interface StackFrame {
  filePath: string
  func?: string
}

const forms = [
  /File "(?<path>[^"\n]+)", line \d+(?:, in (?<func>[\w.<>]+))?/g,
  // Some test runners leave out the "at".
  /(?:\b(?!at\b)(?<func>[\w$.<>]+)\s+)?(?:\[as \w+\]\s+)?\((?:file:\/\/)?(?<path>[^\s()]+\.[cm]?[jt]sx?):\d+:\d+\)/g,
  /\bat\s+(?:async\s+)?(?:file:\/\/)?(?<path>[^\s()]+\.[cm]?[jt]sx?):\d+:\d+/g,
  /^(?<path>[^\s:]+\.py):\d+:(?: in (?<func>[\w.<>]+))?/gm,
  /^\s*(?<path>[\w./-]+\.go):\d+/gm,
]
const javaForm = /\bat\s+((?:[\w$]+\.)+)([\w$<>]+)\((\w+\.(?:java|kt)):\d+\)/g

export function parseStackFrames(text: string): StackFrame[] {
  const frames = forms
    .flatMap((form) => [...text.matchAll(form)])
    .map(({ groups: { path = '', func } = {} }) => ({ filePath: plain(path), ...(func && { func }) }))
  const javaFrames = [...text.matchAll(javaForm)].map(([, qualified = '', method = '', name = '']) => {
    const folders = qualified.split('.').slice(0, -2)
    return { filePath: [...folders, name].join('/'), func: qualified + method }
  })
  return [...frames, ...javaFrames]
}

const plain = (path: string) => path.replace(/(?::\d+){1,2}$/, '').replace(/^\/+/, '')

/** The functions that they name, without their classes. */
export function symbolsIn(frames: StackFrame[]): string[] {
  return frames.flatMap(({ func = '' }) => /([a-z_$][\w$]*)$/i.exec(func)?.[1] ?? [])
}
