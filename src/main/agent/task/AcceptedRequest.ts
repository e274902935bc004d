import type { TaskRequest } from '../../../shared/agent/taskRequest'

/** The request of a task without the API key and address, which only the model client gets. */
export type AcceptedRequest = Omit<TaskRequest, 'apiKey' | 'baseUrl'>

/** The request of a task that wasn't started by a page. */
export const emptyRequest: AcceptedRequest = { taskId: '', goal: '', provider: '', model: '', context: {} }
