/*
 * A running command can need the user's consent for more than connections. Such a wish takes the place of the host, in the
 * question as in the list of what a conversation allows.
 */

/** Stands for the user's screen. */
export const screen = '屏幕'

/** The beginning of a wish that other programs start something later. The rest says what. */
export const laterStart = '让'

export const isHost = (wish: string): boolean => wish !== screen && !wish.startsWith(laterStart)

/** Returns what a command wants to do, and what it couldn't do without consent. */
export function wishTexts(wish: string): [wish: string, failure: string] {
  if (wish === screen) return ['打开窗口（这样也能看到和操作你的其他窗口）', '打开窗口']
  return isHost(wish) ? [`连接 ${wish}`, `连上 ${wish}`] : [wish, `${wish}（这个改动已经放回）`]
}
