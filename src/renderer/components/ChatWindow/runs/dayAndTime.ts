/** Formats the time at which a run started or was interrupted. */
export const dayAndTime = new Intl.DateTimeFormat('zh-CN', {
  ...{ month: '2-digit', day: '2-digit', hour: '2-digit', minute: '2-digit' },
})
