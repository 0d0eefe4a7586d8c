import { z } from 'zod';
import { loadRunSchema } from './load.ts';

/** How often whoever looks at the use of a computer has it read anew. */
export const RESOURCE_REFRESH_MS = 5_000;
/** From this age on a reading says nothing of now. */
export const RESOURCE_MAX_AGE_MS = 20_000;

export const MEMORY_PRESSURES = ['normal', 'warning', 'critical'] as const;
export type MemoryPressure = (typeof MEMORY_PRESSURES)[number];

const bytesSchema = z.number().nonnegative();

/** What a computer's processors and memory did for a moment. */
export const resourceObservationSchema = z.object({
  status: z.literal('sampled'),
  /** Which run of the sampler took it, and as which of its looks. */
  epoch: z.string(),
  sequence: z.int().nonnegative(),
  sampleMs: z.number().nonnegative(),
  cpu: z.object({ logicalCpus: z.int().positive(), idleFraction: z.number().min(0).max(1) }),
  memory: z.object({
    totalBytes: bytesSchema,
    /** What programs could still take. */
    availableBytes: bytesSchema.optional(),
    memoryPressure: z.enum(MEMORY_PRESSURES).optional(),
  }),
});
export type ResourceObservation = Readonly<z.infer<typeof resourceObservationSchema>>;

export const computerResourceReadingSchema = z.discriminatedUnion('status', [
  z.object({
    status: z.literal('fresh'),
    ageMs: z.number().nonnegative(),
    memoryUsedBytes: bytesSchema.optional(),
    observation: resourceObservationSchema,
  }),
  z.object({ status: z.literal('unknown'), reason: z.string() }),
]);
export type ComputerResourceReading = Readonly<z.infer<typeof computerResourceReadingSchema>>;

/** What the programs of one task use now. */
export const taskUseSchema = z.object({
  taskId: z.string(),
  processCount: z.int().nonnegative(),
  residentBytes: bytesSchema,
  /** As many processors as they kept busy; absent where nobody can know yet. */
  cpuCores: z.number().nonnegative().optional(),
});
export type TaskUse = Readonly<z.infer<typeof taskUseSchema>>;

export const computerResourcesSchema = z.object({
  /** Null for the computer of the home. */
  computerId: z.string().nullable(),
  label: z.string(),
  reading: computerResourceReadingSchema,
  /** Its declared heavy runs. */
  load: z.array(loadRunSchema).optional(),
  /** What tasks use there; absent where its programs can't be read. */
  tasks: z.array(taskUseSchema).optional(),
});
export type ComputerResources = Readonly<z.infer<typeof computerResourcesSchema>>;

export const computerResourcesViewSchema = z.object({ computers: z.array(computerResourcesSchema) });
export type ComputerResourcesView = Readonly<z.infer<typeof computerResourcesViewSchema>>;

/** Whether the figures of an observation's memory can be right. */
export function validResourceMemory({ totalBytes, availableBytes }: ResourceObservation['memory']): boolean {
  return totalBytes > 0 && (availableBytes === undefined || availableBytes <= totalBytes);
}

export function memoryUsedBytes({ memory }: ResourceObservation): number | undefined {
  if (memory.availableBytes === undefined || !validResourceMemory(memory)) return;
  return memory.totalBytes - memory.availableBytes;
}

/** An observation as it is served, `ageMs` after it was taken. */
export function servedReading(observation: ResourceObservation, ageMs: number): ComputerResourceReading {
  if (ageMs > RESOURCE_MAX_AGE_MS) return { status: 'unknown', reason: 'too-old' };
  const used = memoryUsedBytes(observation);
  return {
    ...{ status: 'fresh', ageMs, observation },
    ...(used !== undefined && { memoryUsedBytes: used }),
  };
}
