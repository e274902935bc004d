import type { TaskRequest } from '../../../shared/agent/taskRequest'

/** What the page has asked of a task. Only the model's client holds the key and the address. */
export type AcceptedRequest = Omit<TaskRequest, 'apiKey' | 'baseUrl'>

/** For work that no page has asked for. */
export const emptyRequest: AcceptedRequest = { taskId: '', goal: '', provider: '', model: '', context: {} }
