/** Removes leading emojis, with which the agent's own status lines begin. */
export const withoutEmoji = (text: string): string =>
  text.replace(/^(?:\p{Extended_Pictographic}|\p{Emoji_Modifier}|[\u{FE0F}\u{200D}])+\s*/u, '').trim()
