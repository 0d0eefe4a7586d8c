import { z } from 'zod';

/** The answer of a change with nothing to report. */
export const okSchema = z.object({ ok: z.literal(true) });

/** The request of a channel that takes nothing. */
export const noArguments = z.tuple([]);

/** An id or a name that a request only looks up. */
export const idSchema = z.string().min(1);
