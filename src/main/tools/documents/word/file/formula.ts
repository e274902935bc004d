import { Math as MathRun, XmlComponent, type ParagraphChild } from 'docx'
import { latexToMath } from 'docx/math'

/** A formula as one of Word's own. */
export function formula(latex: string): MathRun {
  // Some programs read a plain bar as an operator.
  const withBrackets = /\\|\\(?:left|right|middle|mid)/.test(latex)
    ? latex
    : latex.replace(/\|([^|]+)\|/g, '\\left|$1\\right|')
  return new MathRun({ children: latexToMath(withBrackets) })
}

/** A formula on a line of its own, where sums and fractions get their full size. */
export class FormulaParagraph extends XmlComponent {
  constructor(latex: string) {
    super('m:oMathPara')
    this.root.push(formula(latex))
  }
}

/** What a paragraph may hold, as the library's types have it. */
export const formulaLine = (latex: string) => new FormulaParagraph(latex) as unknown as ParagraphChild
