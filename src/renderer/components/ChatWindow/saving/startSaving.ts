/** What it takes comes when it is wanted. */
export const startSaving = (id: string): Promise<void> =>
  import('./saveConversation').then(({ saveConversation }) => saveConversation(id))

export const startCopying = (id: string): Promise<void> =>
  import('./copyAllMessages').then(({ copyAllMessages }) => copyAllMessages(id))
