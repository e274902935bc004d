import { fileProblem } from './fileProblem'

/** What most bridge operations answer: data, or a Chinese text that says what failed. */
export type OperationResult<Data = void> = Success<Data> | Failure
type Success<Data> = [Data] extends [void] ? { success: true } : { success: true; data: Data }
export interface Failure {
  success: false
  error: string
}
/** The same with the data's own fields beside `success`. */
export type AnswerWith<Fields = unknown> = ({ success: true } & Fields) | Failure

export type Unsubscribe = () => void
export type Subscribe<Values extends unknown[]> = (listener: (...values: Values) => void) => Unsubscribe

/** What an error says, or the text of whatever else was thrown. */
export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error)
}

/** What lies behind an error: a request that failed says of itself no more than "fetch failed". */
export function causeOf(error: unknown): unknown {
  const hasCause = error instanceof Error && error.cause instanceof Error && error.cause.message !== ''
  return hasCause ? causeOf(error.cause) : error
}

export function failure(error: unknown, fallback = '操作失败'): Failure {
  const text =
    error instanceof Error ? (fileProblem(error) ?? error.message) : typeof error === 'string' ? error : ''
  return { success: false, error: text || fallback }
}

/** What an action has to tell, or why it failed. */
export async function answered<Fields extends object>(
  action: () => Promise<Fields>,
): Promise<AnswerWith<Fields>> {
  try {
    return { success: true, ...(await action()) }
  } catch (error) {
    return failure(error)
  }
}

/** Whether an action was done, or why it failed. */
export const succeeded = (action: () => unknown): Promise<OperationResult> =>
  answered(async () => {
    await action()
    return {}
  })
