import { z } from 'zod';

/** Which updates an installation is offered; it remembers that whatever version it runs. */
export const updateChannelSchema = z.enum(['stable', 'alpha']);
export type UpdateChannel = z.infer<typeof updateChannelSchema>;
