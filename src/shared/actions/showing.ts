import { z } from 'zod';
import { type ActionLine, actionLine } from './actionLine.ts';

export const showingActions = {
  'show-task': actionLine({
    area: 'general',
    tier: 'asked',
    line: "Opens a task's record in the window, by its key.",
    change: 'amx:tasks:show',
    current: 'amx:conversation:state',
    value: z.strictObject({ task: z.string().min(1) }),
    toRequest: ({ task }) => [task],
    /** What the window shows is the captain's; there is nothing to read back. */
    readValue: () => null,
    trailOf: (_args, { key, title }) => ({ key, title }),
    done: ({ key, title }) => `opened ${key === '' ? '' : `${key} `}"${title}"`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;
