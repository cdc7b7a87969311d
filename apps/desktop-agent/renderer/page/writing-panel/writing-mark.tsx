import { useId } from 'preact/hooks';

/** AI Write's own mark: a pen, in the product's colours or in that of the text around it. */
export function WritingMark({
  size = 18,
  plain = false,
}: {
  readonly size?: number;
  readonly plain?: boolean;
}) {
  // A gradient belongs to its drawing, so that one mark leaving the page never blanks another.
  const gradient = useId();
  return (
    <svg
      width={size}
      height={size}
      viewBox="0 0 24 24"
      fill="none"
      stroke={plain ? 'currentColor' : `url(#${gradient})`}
      stroke-width="1.9"
      stroke-linecap="round"
      stroke-linejoin="round"
      aria-hidden="true"
    >
      {!plain && (
        <linearGradient id={gradient} x1="3" y1="21" x2="20" y2="4" gradientUnits="userSpaceOnUse">
          <stop stop-color="#8B3DFF" />
          <stop offset="1" stop-color="#2563EB" />
        </linearGradient>
      )}
      <path d="M3 21l1.4-5.6L16.2 3.6a2.4 2.4 0 0 1 3.4 0l.8.8a2.4 2.4 0 0 1 0 3.4L8.6 19.6Z" />
    </svg>
  );
}
