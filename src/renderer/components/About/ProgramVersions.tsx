import './programVersions.css'

/** The versions of the program and its runtime. */
export function ProgramVersions() {
  const versions = window.hostApi?.versions
  const rows = [
    ['版本', versions ? `v${versions.app}` : 'N/A'],
    ['构建号', import.meta.env.BUILD_NUMBER ?? 'N/A'],
    ['浏览器内核', versions?.desktopShell || 'N/A'],
    ['Node.js', versions?.runtime || 'N/A'],
    ['平台', window.hostApi?.platform ?? 'Web'],
  ]
  return (
    <dl className="program-versions">
      {rows.map(([label, value]) => (
        <div key={label}>
          <dt>{label}</dt>
          <dd>{value}</dd>
        </div>
      ))}
    </dl>
  )
}
