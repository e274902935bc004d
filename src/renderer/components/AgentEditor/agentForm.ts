/*
 * Holds the choices and starting values of the agent form and converts between it and stored
 * agents. formOf turns an agent, or nothing for a new one, into form values with both numbers as
 * text, and fieldsOf parses, limits and trims them again on the way to storage. temperatureHint
 * reads the same raw text while the user is still typing.
 */
import type { AgentDefinition, AgentFields } from '../../../shared/hostApi/agentManager'
import { CHOSEN_MODEL } from '../../../shared/models/modelMenu'

export const AGENT_ICON_OPTIONS = [
  { name: '机器人', icon: 'Bot' },
  { name: '云', icon: 'Cloud' },
  { name: '显示器', icon: 'Monitor' },
  { name: '窗口', icon: 'AppWindow' },
  { name: '手机', icon: 'Smartphone' },
  { name: '大脑', icon: 'Brain' },
  { name: '闪电', icon: 'Zap' },
  { name: '靶心', icon: 'Target' },
  { name: '水晶球', icon: 'CrystalBall' },
  { name: '火箭', icon: 'Rocket' },
  { name: '宝石', icon: 'Gem' },
  { name: '盾牌', icon: 'Shield' },
  { name: '星星', icon: 'Star' },
  { name: '火焰', icon: 'Flame' },
  { name: '灯泡', icon: 'Lightbulb' },
  { name: '机械臂', icon: '🦾' },
  { name: '狐狸', icon: '🦊' },
  { name: '龙', icon: '🐉' },
  { name: '外星人', icon: '👾' },
] as const

export const AGENT_COLOR_OPTIONS = [
  { name: '靛蓝', value: '#6366f1' },
  { name: '蓝', value: '#3b82f6' },
  { name: '紫', value: '#a855f7' },
  { name: '绿', value: '#22c55e' },
  { name: '琥珀', value: '#f59e0b' },
  { name: '红', value: '#ef4444' },
  { name: '粉', value: '#ec4899' },
  { name: '青', value: '#14b8a6' },
] as const

/**
 * The casts widen the literal types, because AgentForm is derived from this object and must accept
 * other colours and tool names too.
 */
const emptyForm = {
  name: '',
  icon: 'Bot',
  color: AGENT_COLOR_OPTIONS[0].value as string,
  description: '',
  provider: CHOSEN_MODEL,
  model: CHOSEN_MODEL,
  systemPrompt: '',
  /** Temperature and iterations are kept as the user typed them. */
  temperature: '0.7',
  maxIterations: '0',
  /** The default for a new agent. Changes that can be undone need no approval. */
  autoApproveTools: true,
  enabledTools: [] as string[],
}

export type AgentForm = typeof emptyForm

export function formOf(agent?: AgentDefinition): AgentForm {
  // Each new form gets this same shared object, so callers must copy it to change a value, as a
  // spread does.
  if (!agent) return emptyForm
  const { name, icon, color, description, provider, model, config } = agent
  const numbers = { temperature: String(config.temperature), maxIterations: String(config.maxIterations) }
  // The order matters: numbers comes after config so that its texts replace the numeric values.
  return { name, icon, color, description, provider, model, ...config, ...numbers }
}

/** Returns the form's values as they are stored. */
export function fieldsOf(form: AgentForm): AgentFields {
  const { name, icon, color, description, provider, model } = form
  const { systemPrompt, autoApproveTools, enabledTools } = form
  return {
    name: name.trim(),
    icon,
    description: description.trim(),
    model,
    provider,
    color,
    config: {
      temperature: temperatureOf(form.temperature),
      maxIterations: Math.max(parseInt(form.maxIterations, 10) || 0, 0),
      autoApproveTools,
      enabledTools,
      systemPrompt: systemPrompt.trim(),
    },
  }
}

function temperatureOf(text: string): number {
  const typed = parseFloat(text)
  // Tests for NaN instead of using ||, since 0 is a valid temperature and would otherwise become
  // 0.7. Other values are held between 0 and 2.
  return Number.isNaN(typed) ? 0.7 : Math.min(Math.max(typed, 0), 2)
}

/** Describes the effect of a temperature. */
export function temperatureHint(text: string): string {
  const typed = parseFloat(text)
  // Text that isn't a number fails both comparisons and gets the balanced hint, which matches the
  // default of 0.7.
  if (typed < 0.5) return '🧊 精确'
  return typed > 1.2 ? '🔥 创意' : '⚖️ 平衡'
}
