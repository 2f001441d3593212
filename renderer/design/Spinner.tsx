import './Spinner.css';

/** Beside words that say what is going on. */
export const Spinner = ({ size = 16 }: { size?: number }) => (
  <svg className="Spinner" width={size} height={size} viewBox="0 0 16 16" fill="none" aria-hidden="true">
    <circle cx="8" cy="8" r="6" stroke="currentColor" strokeWidth="1.5" opacity="0.25" />
    <path d="M8 2a6 6 0 0 1 6 6" stroke="currentColor" strokeWidth="1.5" strokeLinecap="round" />
  </svg>
);
