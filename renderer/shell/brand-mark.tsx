import './brand-mark.css';

/** Fabrio's sign: an F woven from two threads, one over, one under. */
export function BrandMark({ className }: { className?: string }) {
  return (
    <svg
      className={className ? `brand-mark ${className}` : 'brand-mark'}
      viewBox="0 0 32 32"
      role="img"
      aria-label="Fabrio"
    >
      <path d="M8 5h5v8H8zM14.5 5H26v5H14.5zM5 14.5h16v5H5zM8 21h5v7H8z" />
    </svg>
  );
}
