import type { PageNames } from './pageNames.ts';

export const ownWindow = {
  answer: 'amx:own-window:answer',
  focused: 'amx:own-window:focused',
  here: 'amx:own-window:here',
  answerAsk: 'amx:window:answer',
} as const satisfies PageNames;
