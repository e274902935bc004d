/** Asks the model to split a goal into requirements before it starts. */
export const ANALYSIS_PROMPT = `在动手之前，把用户的目标拆成可以独立交付的需求。包括用户没有明说但必需的部分；不要加进用户没有要求的。

只输出 JSON，不要任何其他文字：
{
  "understanding": "用一句话说出用户真正的需要",
  "requirements": [
    {
      "title": "简短标题",
      "description": "要达成什么",
      "priority": "high|medium|low",
      "dependencies": [0],
      "steps": [
        {
          "action": "做什么，以动词开头",
          "verification": "怎样客观判断已经做完"
        }
      ],
      "targetFiles": ["这个需求要新建的文件"]
    }
  ]
}

- dependencies 是所依赖需求的序号，从 0 开始，只能是排在前面的；没有依赖时写 []。
- 每个需求有 1 到 5 个步骤，按先后排列。修复错误时，先复现并找到原因，最后证明已经修好。
- targetFiles 只写名称已经确定的文件，用相对于工作区的路径；没有时写 []。
- 目标只是提问，或一步就能做完时，requirements 写 []。`
