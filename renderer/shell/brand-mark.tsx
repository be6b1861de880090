import './brand-mark.css';

/** Fabrio's sign: two sheets of work, one woven over the other. */
export function BrandMark({ className }: { className?: string }) {
  return (
    <svg
      className={className ? `brand-mark ${className}` : 'brand-mark'}
      viewBox="0 0 32 32"
      role="img"
      aria-label="Fabrio"
    >
      <path className="brand-mark-under" d="M6 4h20v7H13v17H6z" />
      <path className="brand-mark-over" d="M13 14h11v7h-4v7h-7z" />
    </svg>
  );
}
