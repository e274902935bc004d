import { type Guard, run } from './Guard'

/** Refuses incomplete calls, because they could write half a file. */
export const brokenCall: Guard = ({ isWhole }) =>
  isWhole
    ? run
    : {
        kind: 'refuse',
        status: 'error',
        answer:
          '参数不是完整的 JSON，工具没有执行。如果内容太长被截断，请分几次写入：先 file-write 第一部分，再 file-append 其余部分。',
      }
