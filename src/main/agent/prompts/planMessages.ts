// Messages that continue the conversation in which a goal is planned.

export const otherPlanPrompt = (plan: string): string =>
  `用户不想要这个计划：\n${plan}\n\n换一种拆法，不要重复它。格式和第一次一样，只输出 JSON。`

/**
 * Asks what the user means by a remark about the plan. Unchanged parts are named by their numbers, so that they stay as
 * they were. `hasSteps` tells whether the plan lists the steps of a single requirement.
 */
export const planRemarkPrompt = (plan: string, remark: string, hasSteps: boolean): string =>
  `用户看到的计划：
${plan}

他说：「${remark}」

弄清他的意思，只输出 JSON：
{"answer": "", "plan": [1, 2], "begin": false}
- answer：他问了什么，在这里回答；没有问就写 ""。
- plan：按先后列出他现在要做的全部内容。没有变的只写上面的序号；改过的写成对象，像 {"number": 2, ${hasSteps ? '"action": "…", "verification": "…"' : '"title": "…", "description": "…", "steps": […]'}}；新增的也一样，但没有 number。他没有要改什么，就原样列出全部序号；他什么都不想做了，写 []。
- begin：他同意现在就开始，写 true；只是提问，或只提了改动，写 false。`
