/** Stands before the name of a card. */
export function CardGlyph() {
  // `currentColor` lets the lines follow the colour of the text around them; `aria-hidden` leaves
  // the naming to the title.
  return (
    <svg
      className="card-glyph"
      width="12"
      height="12"
      viewBox="0 0 12 12"
      fill="none"
      stroke="currentColor"
      strokeWidth="1.2"
      strokeLinecap="round"
      aria-hidden="true"
    >
      <rect x="1.500" y="2" width="9" height="8" rx="1.800" />
      <path d="M3.800 5h4.400M3.800 7.400h2.600" />
    </svg>
  );
}
