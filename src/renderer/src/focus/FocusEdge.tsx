const OUT_OF_SIGHT = {
  position: 'absolute',
  width: 1,
  height: 1,
  overflow: 'hidden',
  opacity: 0,
  pointerEvents: 'none',
} as const;

/** A Tab stop that nobody sees and that passes the focus on: one at each end makes Tab go round what lies between. */
export function FocusEdge({ onFocus }: { readonly onFocus: () => void }) {
  // biome-ignore lint/a11y: The focus never stays here.
  return <div tabIndex={0} style={OUT_OF_SIGHT} data-focus-edge onFocus={onFocus} />;
}
