/** Replaces pairs of `|` by brackets, because some programs read a plain bar as an operator. */
export function plainLatex(latex: string): string {
  const hasOthers = /\\\||\\(?:left|right|middle|mid)/.test(latex)
  return hasOthers ? latex : latex.replace(/\|([^|]+)\|/g, '\\left|$1\\right|')
}
