const announcement =
  /(?:^|[，,：:]\s*)(?:(?:好的?|那么|现在|接下来|下一步|然后|首先|先)[，,：:]?\s*)*(?:我(?:现在|马上|这就|接着|继续|先|再|将|会|来|要|去)+|让我(?:们)?(?:先|再|来|继续)?|(?:开始|继续)(?=[^了]*$))|^(?:now |next,? |first,? |then )*(?:let me\b(?! know)|let's\b|i'?ll\b|i will\b|i(?:'m| am) going to\b)/i
const offer = /如果|若|需要|可以|随时|关注|欢迎|告诉我|您|你|不会|\b(?:if|you|whenever)\b/i

/** Whether an answer ends with what the model is about to do: such an answer closes nothing. */
export function announcesNextStep(answer: string): boolean {
  const sentences = answer
    .trim()
    .slice(-600)
    .split(/[。！？!?\n]+|\.\s/)
  const last = sentences.findLast((sentence) => sentence.trim()) ?? ''
  return announcement.test(last.trim()) && !offer.test(last)
}
