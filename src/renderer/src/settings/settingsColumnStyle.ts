/** How wide a section's column is, with the gutters at its sides. */
export const SETTINGS_COLUMN_PX = 760;
export const GUTTER_PX = 24;

export const settingsColumnStyle = {
  boxSizing: 'border-box',
  width: SETTINGS_COLUMN_PX,
  maxWidth: '100%',
  padding: `8px ${GUTTER_PX}px 48px`,
} as const;
