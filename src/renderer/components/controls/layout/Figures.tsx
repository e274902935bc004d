import './figures.css'

/** A row of numbers with labels. */
export const Figures = ({ figures }: { figures: [label: string, value: string | number][] }) => (
  <dl className="figures">
    {figures.map(([label, value]) => (
      <div key={label}>
        <dd>{value}</dd>
        <dt>{label}</dt>
      </div>
    ))}
  </dl>
)
