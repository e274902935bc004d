import { useProblems, type Problem } from './problems'

/** The number of errors and warnings, shown on the tab of the problems panel. */
export function ProblemCount() {
  const errors = useCountOf('error')
  const warnings = useCountOf('warning')
  if (errors + warnings === 0) return null
  return (
    <span className="problem-count">
      {errors > 0 && <data data-severity="error">{errors}</data>}
      {errors > 0 && warnings > 0 && '/'}
      {warnings > 0 && <data data-severity="warning">{warnings}</data>}
    </span>
  )
}

const useCountOf = (wanted: Problem['severity']) =>
  useProblems(({ problems }) => problems.filter(({ severity }) => severity === wanted).length)
