import { z } from 'zod';

/** Dictation's switch and the key that is held while speaking, by its place on the keyboard. */
export const dictationSchema = z.object({ enabled: z.boolean(), key: z.string().min(1).max(32) });
export type Dictation = z.infer<typeof dictationSchema>;

export const DEFAULT_DICTATION = { enabled: true, key: 'AltRight' } as const satisfies Dictation;
