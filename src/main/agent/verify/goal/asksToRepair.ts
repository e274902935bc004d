const checks = '测试|单测|用例|构建|编译|打包|类型|\\btests?\\b|\\bbuild\\b|\\bcompil|\\btsc\\b|\\bCI\\b'
const states =
  '修|失败|报错|错误|通过|不过|没过|挂|要能|确保|保证|\\bfix|\\brepair|\\bfail|\\bpass|\\bbroken|\\bgreen\\b|\\berrors?\\b'
const repair = new RegExp(
  `(?:${checks})[^。\\n]{0,20}(?:${states})|(?:${states})[^。\\n]{0,20}(?:${checks})|报错|error TS\\d|Failed to compile|AssertionError`,
  'i',
)

/** Whether a goal wants the checks themselves to pass: then it isn't done while they fail as before. */
export function asksToRepair(goal: string): boolean {
  return repair.test(goal)
}
