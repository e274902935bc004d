import { RISK_OF_NAME } from '../../tools/registry/toolNames'

/** The highest risk among the labels; one that the table does not know counts as medium. */
export function assessRisk(labels: string[]): 'low' | 'medium' | 'high' {
  const risks = labels.map((label) => RISK_OF_NAME[label] ?? 'medium')
  return (['high', 'medium'] as const).find((risk) => risks.includes(risk)) ?? 'low'
}
