import { z } from 'zod';

/** The most that one value takes, as the UTF-8 of its JSON. */
export const PERSONAL_STORE_VALUE_MAX_BYTES = 256 * 1024;
/** The most that all values of one panel take, where an added panel's manifest doesn't ask for less. */
export const PERSONAL_STORE_MAX_BYTES = 1_048_576;
export const PERSONAL_STORE_KEY_MAX_CHARS = 200;

/** What a panel keeps: anything that JSON can say. */
export const storeValueSchema = z.json();
export type StoreValue = z.infer<typeof storeValueSchema>;

const key = z.string().min(1).max(PERSONAL_STORE_KEY_MAX_CHARS);
const ops = {
  get: { op: z.literal('get'), key },
  set: { op: z.literal('set'), key, value: storeValueSchema },
  delete: { op: z.literal('delete'), key },
};

/** What a panel's page asks of its own store. */
export const panelStoreAskSchema = z.discriminatedUnion('op', [
  z.strictObject(ops.get),
  z.strictObject(ops.set),
  z.strictObject(ops.delete),
]);
export type PanelStoreAsk = z.infer<typeof panelStoreAskSchema>;

/** Whose store is meant. Only the window says so, never the panel. */
export const storeSliceSchema = z.strictObject({
  extensionId: z.string().min(1),
  /** The store of a panel that is still being built. */
  draft: z.literal(true).optional(),
});
export type StoreSlice = z.infer<typeof storeSliceSchema>;

export const personalStoreRequestSchema = z.discriminatedUnion('op', [
  z.strictObject({ ...ops.get, ...storeSliceSchema.shape }),
  z.strictObject({ ...ops.set, ...storeSliceSchema.shape }),
  z.strictObject({ ...ops.delete, ...storeSliceSchema.shape }),
]);
export type PersonalStoreRequest = z.infer<typeof personalStoreRequestSchema>;

/** The value is absent where the key holds nothing. */
export const personalStoreAnswerSchema = z.object({ value: storeValueSchema.optional() });
export type PersonalStoreAnswer = z.infer<typeof personalStoreAnswerSchema>;

/** One key of one store holds something else than before. */
export const personalStoreChangeSchema = z.object({ ...storeSliceSchema.shape, key: z.string() });
export type PersonalStoreChange = z.infer<typeof personalStoreChangeSchema>;
