/** A change that waits for a batch; it also reads behind "Approved and in line: ". */
export const BATCH_WAITING_WORDS = 'Waiting for its batch';
export const BATCH_STATUS_WORDS = { batch: 'In a batch', failed: 'The checks of its batch failed' } as const;
