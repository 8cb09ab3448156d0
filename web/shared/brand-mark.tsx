/** The product's logo. It is hidden from screen readers, because the product's name always stands beside it. */
export function BrandMark({ className }: { className?: string }) {
  return (
    <svg
      className={className ? `orbanquel-mark ${className}` : 'orbanquel-mark'}
      viewBox="0 0 24 24"
      aria-hidden="true"
      focusable="false"
    >
      <circle cx="12" cy="12" r="8.2" />
      <path d="M12 3.8v5.4M12 14.8v5.4M3.8 12h5.4M14.8 12h5.4" />
      <circle cx="12" cy="12" r="2.8" />
    </svg>
  );
}
