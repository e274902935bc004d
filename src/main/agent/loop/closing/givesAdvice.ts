const advice =
  /建议(?:你|您|将|把|在|修改|使用|检查)|(?:你|您)(?:可以|需要|应该)(?:先|再)?(?:把|将|在|手动|修改|添加|运行)|请(?:你|您)?(?:手动|自行|把|将)|\byou (?:can|should|need to) (?:change|add|edit|run|replace)\b/i

/** Whether an answer tells the user what to do. */
export function givesAdvice(answer: string): boolean {
  return advice.test(answer)
}
