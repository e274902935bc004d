/*
 * Starts saving or copying a conversation, and imports the module that does it at that moment.
 */
import { messageOf } from '../../../../shared/result'
import { showToast } from '../../controls/overlays/Toast'

/** Loads the export code only when it is needed. */
export const startSaving = (id: string): Promise<void> =>
  import('./saveConversation').then(({ saveConversation }) => saveConversation(id))

/**
 * Failing to load the module also ends in the toast.
 */
export const startCopying = (id: string): Promise<void> =>
  import('./copyAllMessages')
    .then(({ copyAllMessages }) => copyAllMessages(id))
    .catch((error: unknown) => showToast(`没有复制成功：${messageOf(error)}`))
