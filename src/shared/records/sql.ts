import { z } from 'zod';

export const SQL_TEXT_MAX_CHARS = 4_096;
export const SQL_PARAMS_MAX = 32;

const sqlValueSchema = z.union([z.string(), z.number(), z.null()]);
export type SqlValue = z.infer<typeof sqlValueSchema>;

/** One statement, the values of its placeholders, and the views that whoever asks was granted. */
export const sqlRequestSchema = z.strictObject({
  sql: z.string().max(SQL_TEXT_MAX_CHARS),
  params: z.array(sqlValueSchema).max(SQL_PARAMS_MAX).optional(),
  views: z.array(z.string()),
});
export type SqlRequest = z.infer<typeof sqlRequestSchema>;

export const SQL_REFUSALS = ['sql_view_not_declared', 'sql_not_readonly'] as const;
export type SqlRefusal = (typeof SQL_REFUSALS)[number];

export const sqlAnswerSchema = z.union([
  z.object({
    columns: z.array(z.string()),
    rows: z.array(z.array(sqlValueSchema)),
    /** Rows were left out. */
    truncated: z.boolean(),
  }),
  z.object({ refused: z.enum(SQL_REFUSALS), message: z.string() }),
]);
export type SqlAnswer = z.infer<typeof sqlAnswerSchema>;
