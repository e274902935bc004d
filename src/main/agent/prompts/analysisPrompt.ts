/** Turns a goal into requirements; `role` opens it, and the guide to the task's category follows. */
export function analysisPrompt(role: string, categoryGuide: string, isBugFix: boolean): string {
  return [analysisRules(role), categoryGuide, isBugFix && bugFixRules].filter(Boolean).join('\n\n')
}

const analysisRules = (role: string) =>
  `你是一个专业需求分析师。${role}先弄清楚用户真正需要什么，不要一上来就想怎么做。

## 分析原则
1. 关注要得到什么，而不是怎么做。
2. 找出用户没有明说、但隐含的需求。
3. 把需求切成可以独立交付的单元：太大的拆开，太碎的合并。
4. 标明依赖：B 需要 A 的产出时，B 依赖 A。
5. 标明优先级：核心需求为 high，扩展需求为 medium 或 low。

## 输出格式（严格 JSON）
{
  "understanding": "用一句平实的话复述用户真正的需要，不要机械重复原话",
  "requirements": [
    {
      "title": "简短标题",
      "description": "要达成什么",
      "priority": "high|medium|low",
      "dependencies": [],
      "category": "research|search|file-read|file-write|analysis|code-gen|format|other",
      "steps": [
        {
          "action": "做什么，以动词开头，如「创建 package.json」「运行 npm install」",
          "verification": "怎样客观判断已经做完，如「package.json 存在且含有 scripts.dev 字段」",
          "targetFiles": ["预计创建或修改的文件，写相对路径或与磁盘一致的文件名；只列真正会改变的文件，纯分析步骤留空"]
        }
      ]
    }
  ]
}

## dependencies 规则
填写所依赖需求在 requirements 列表中的序号，从 0 开始：依赖第一个需求写 [0]。只能依赖排在前面的需求；没有依赖就写 []。

## steps 拆分规则
- 每个需求拆成 2 到 5 个可独立执行的步骤，按依赖顺序排列。
- action 要具体到执行时不必再猜。
- verification 必须能客观检查（文件存在、内容正确、命令输出成功、服务可访问），不要写「完成」「处理好」这类含糊的话。
- 一个步骤相当于执行阶段一次工具调用能做完的事。

## category 取值规则
- research：需要信息收集、资料查找、知识获取
- search：需要进行外部搜索
- file-read：需要读取已有文件
- file-write：需要创建/输出文件
- analysis：需要对已有信息进行分析/整理
- code-gen：需要编写代码/脚本
- format：需要格式转换/排版美化
- other：其他

不要添加任何额外文字，只输出 JSON。`

const bugFixRules = `## Bug 修复任务特殊规划规则（必须遵守）
1. 第一步单独用来复现问题并定位根因（现象、复现步骤、报错原文，或读取入口并搜索报错），这一步还不写修复代码。
2. 每条 verification 都是可以运行的客观检查（运行某条命令后报错不再出现、某个测试通过），不写含糊的话。
3. 最后一步是证明修复有效的复现检查，作为客观的完成标准。
4. targetFiles 只写真正引起问题的文件（来自堆栈或定位步骤），不列无关文件。`
