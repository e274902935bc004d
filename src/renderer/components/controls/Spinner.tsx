import './notice.css'

/** Indicates that something is loading. */
export const Spinner = ({ title }: { title?: string }) => <i className="spinner" title={title} />
