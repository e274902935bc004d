import './notice.css'

/** Something is under way. */
export const Spinner = ({ title }: { title?: string }) => <i className="spinner" title={title} />
