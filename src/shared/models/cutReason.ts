const review = '模型服务的内容审查截断了它，可以换个说法再试'

/** Why a service ends an answer early, by the reason that it names. */
const reasons: Partial<Record<string, string>> = {
  length: '模型一次只能写这么长',
  content_filter: review,
  sensitive: review,
  refusal: '模型拒绝继续写，可以换个说法再试',
  insufficient_system_resource: '模型服务的资源不足，可以稍后继续',
  network_error: '模型服务内部出错，可以稍后继续',
}

/** Explains to the user why an answer is incomplete. Returns undefined for a complete answer. */
export const cutReason = (finishReason: unknown): string | undefined => reasons[String(finishReason)]
