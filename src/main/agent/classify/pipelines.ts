/**
 * Holds the stages, time budget and checks for making a document at each complexity level.
 * adjustPipelineForSubType takes the plan of a level and removes or inserts the architecture stage
 * where the subtype calls for it, leaving the budget as it is.
 */
interface PipelinePlan {
  stages: string[]
  /** Milliseconds. */
  timeBudget: number
  enableQualityGate: boolean
  enableAutoRetry: boolean
}

export type ComplexityLevel = 1 | 2 | 3 | 4 | 5

const fullStages = ['requirements', 'architecture', 'content', 'quality-review', 'format', 'file-gen']

const plan = (stages: string[], timeBudget: number, enableQualityGate: boolean): PipelinePlan => ({
  stages,
  timeBudget,
  enableQualityGate,
  enableAutoRetry: false,
})

/** How a document comes about, by its complexity. */
const LEVEL_PIPELINES: Record<ComplexityLevel, PipelinePlan> = {
  1: plan(['content', 'format', 'file-gen'], 150_000, true),
  2: plan(['requirements', 'content', 'format', 'file-gen'], 300_000, true),
  3: plan(fullStages, 420_000, true),
  4: plan(fullStages, 540_000, false),
  5: plan(fullStages, 720_000, false),
}

/** Tasks that make no document go through no such stages. */
export const NO_PIPELINE = plan([], 0, false)

const withoutArchitecture = new Set(['list', 'letter', 'resume', 'meeting-minutes', 'creative', 'ad-copy'])
const withArchitecture = new Set(['thesis', 'contract', 'proposal', 'slides', 'policy'])

export function adjustPipelineForSubType(level: ComplexityLevel, docSubType: string): PipelinePlan {
  const plan = LEVEL_PIPELINES[level]
  // Copies the plan instead of changing it, because the table entry serves later tasks too.
  if (withoutArchitecture.has(docSubType))
    return { ...plan, stages: plan.stages.filter((stage) => stage !== 'architecture') }
  // A thesis at level 1 gets architecture, content, format, file-gen. Levels 3 to 5 have the stage
  // already and must not get it twice.
  if (withArchitecture.has(docSubType) && !plan.stages.includes('architecture'))
    return {
      ...plan,
      stages: plan.stages.flatMap((stage) => (stage === 'content' ? ['architecture', stage] : [stage])),
    }
  // This is the shared table entry itself, so callers must treat it as read-only.
  return plan
}
