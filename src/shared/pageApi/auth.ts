import type { PageNames } from './pageNames.ts';

export const auth = {
  promptReply: 'amx:auth:prompt-reply',
  return: 'amx:auth:return',
  stop: 'amx:auth:stop',
  onNotice: 'amx:auth:notice',
  onPrompt: 'amx:auth:prompt',
} as const satisfies PageNames;
