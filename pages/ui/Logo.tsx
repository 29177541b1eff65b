/** The product's logo. Decorative, since the name is always beside it. */
export function Logo({ size }: { size: number }) {
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      style={{ flex: 'none', display: 'block' }}
      aria-hidden
    >
      <path
        fill="var(--accent)"
        fillRule="evenodd"
        d="M12 1a11 11 0 1 0 0 22h9.6a1.4 1.4 0 0 0 1.4-1.4V12A11 11 0 0 0 12 1Zm0 6.2a4.8 4.8 0 1 1 0 9.6 4.8 4.8 0 0 1 0-9.6Z"
      />
    </svg>
  );
}
