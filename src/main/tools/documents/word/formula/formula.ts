import { Math as MathRun, XmlComponent, type ParagraphChild } from 'docx'
import { latexToMath } from 'docx/math'
import { plainLatex } from './plainLatex'

/** A formula as one of Word's own. */
export function formula(latex: string): MathRun {
  return new MathRun({ children: latexToMath(plainLatex(latex)) })
}

class FormulaParagraph extends XmlComponent {
  constructor(latex: string) {
    super('m:oMathPara')
    this.root.push(formula(latex))
  }
}

/** A formula on a line of its own, where sums and fractions get their full size. */
export const formulaLine = (latex: string) => new FormulaParagraph(latex) as unknown as ParagraphChild
