const order = /^(?:继续任务|继续处理|处理剩余|继续|续任务|任务|continue)[\s。.!！]*$/i

/** Whether these words only say to go on with what stands, and name no goal of their own. */
export function onlyGoesOn(text: string): boolean {
  return order.test(text.trim())
}
