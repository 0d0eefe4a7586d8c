import type { LoadDemand } from '../../shared/records/load.ts';
import type { ComputerResourceReading } from '../../shared/records/resources.ts';

const LEAST_MARGIN_BYTES = 512 * 1024 * 1024;
const MARGIN_SHARE = 0.1;
/** The rest of the free processors stays for what the captain does. */
const USABLE_CPU_SHARE = 0.8;

/** The memory that no work of the crew is let into. */
export function memoryMarginBytes(totalBytes: number): number {
  return Math.max(LEAST_MARGIN_BYTES, totalBytes * MARGIN_SHARE);
}

/** What a computer can still give to work; null where nobody knows. */
export function resourceCapacity(reading: ComputerResourceReading): LoadDemand | null {
  if (reading.status !== 'fresh' || reading.memoryUsedBytes === undefined) return null;
  const { cpu, memory } = reading.observation;
  const free = memory.totalBytes - reading.memoryUsedBytes - memoryMarginBytes(memory.totalBytes);
  return {
    cpu: cpu.logicalCpus * cpu.idleFraction * USABLE_CPU_SHARE,
    memoryBytes: Math.max(0, Math.floor(free)),
  };
}

/** The most that a computer could ever give, with nothing else running on it. */
export function wholeCapacity({ observation }: Extract<ComputerResourceReading, { status: 'fresh' }>) {
  const { cpu, memory } = observation;
  return {
    cpu: cpu.logicalCpus * USABLE_CPU_SHARE,
    memoryBytes: Math.floor(memory.totalBytes - memoryMarginBytes(memory.totalBytes)),
  } satisfies LoadDemand;
}
