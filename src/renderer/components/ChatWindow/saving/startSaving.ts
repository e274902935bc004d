/** What it takes comes when it is wanted. */
export const startSaving = (id: string): Promise<void> =>
  import('./saveConversation').then(({ saveConversation }) => saveConversation(id))
