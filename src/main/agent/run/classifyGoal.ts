import type { RetryWait } from '../../models/request/ModelError'
import type { ClassificationResult, EarlierTask, TaskCategory } from '../classify/classification'
import type { TaskRun } from '../task/TaskRun'

const labels: Record<TaskCategory, string> = {
  'doc-gen': '文档生成任务（需生成文件）',
  'code-task': '代码任务',
  'tool-task': '工具调用任务',
  qa: '纯问答',
}

/** Agent modes are for work: what is asked there needs no classifier. */
export const agentModeClassification: ClassificationResult = {
  category: 'tool-task',
  confidence: 1,
  docParams: { type: '', format: '', length: '', language: '', tone: '', audience: '', isOutline: false },
  docSubType: 'general',
  complexity: { level: 3, reason: '智能体/规划模式', estimatedPipelineSteps: 2, estimatedTimeMs: 0 },
  modification: { type: 'none', description: '', needsPreviousFile: false },
  pipeline: { stages: ['plan', 'execute'], enableQualityGate: false, enableAutoRetry: false },
  relatedToPrevious: false,
}

/** Classifies the goal, and lets the user see that and how. */
export async function classifyGoal(run: TaskRun): Promise<ClassificationResult> {
  const { goal, services, llmProvider } = run
  const { stream } = run.task
  let seconds = 0
  let isKeptWaiting = false
  const clock = setInterval(() => {
    seconds++
    if (!isKeptWaiting) stream.emitStatus('classifying', `⏳ 正在分析任务... ${seconds}s`)
  }, 1000)
  const onRetryWait = (wait: RetryWait) => {
    isKeptWaiting = wait.secondsLeft > 0
    stream.emitRetryWait(wait)
  }
  try {
    const classifier = services.createClassifier(llmProvider)
    const result = await classifier.classify(withoutDocumentEnding(goal), earlierTasks(run), onRetryWait)
    const percent = Math.round(result.confidence * 100)
    stream.emitStream(`✅ 任务分类结果：${labels[result.category]}（置信度 ${percent}%）`, 'task-classify')
    return result
  } finally {
    clearInterval(clock)
  }
}

/** A document that goes on from the conversation's first task names what it goes on from. */
export function continuedGoal(run: TaskRun, { category, relatedToPrevious }: ClassificationResult): string {
  const [first] = earlierTasks(run)
  if (!first || category !== 'doc-gen' || !relatedToPrevious) return run.goal
  const files = first.files.map(({ name }) => name).join('、')
  return `【接续前序任务】前序目标：${first.goal}${files && `\n已生成文件：${files}`}\n本次要求：${run.goal}`
}

function earlierTasks({ options }: TaskRun): EarlierTask[] {
  return options.metadata?.conversationHistory ?? []
}

function withoutDocumentEnding(goal: string): string {
  return goal
    .trim()
    .replace(/\.(?:xlsx|docx|pptx|pdf|md|csv|txt)$/i, '')
    .trim()
}
