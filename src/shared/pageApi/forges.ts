export const forges = {
  projects: 'amx:forges:projects',
} as const;
