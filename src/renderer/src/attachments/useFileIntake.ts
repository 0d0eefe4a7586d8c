/*
 * Joins a field's destination to the intake store and gives its controls what they draw and call.
 * The store's entries under the destination's key come out as the pending files and the status,
 * while new files go the other way, through the functions that read them and fill the destination.
 * Without a destination there is no intake.
 */
import type { SteerwrightApi } from '../../../shared/pageApi.ts';
import type { FileDestination } from './fileDestination.ts';
import { cancelPending, type PendingFile, useIntakeStore } from './intakeStore.ts';
import { giveFiles, pickFiles } from './takeFiles.ts';

/** What the controls of a field that takes files are drawn with. */
export interface FileIntake {
  /** Whether the field takes files now. */
  readonly enabled: boolean;
  readonly pending: readonly PendingFile[];
  /** What assistive technology is told of the files. */
  readonly status: string;
  readonly onFiles: (files: readonly File[]) => void;
  readonly onPick: () => void;
  readonly onCancel: (id: string) => void;
}

/**
 * One array for every render: a fresh one from the selector would look like a change each time the
 * store is read.
 */
const NONE: readonly PendingFile[] = [];

export function useFileIntake(destination: FileDestination, files: SteerwrightApi['files']): FileIntake;
export function useFileIntake(
  destination: FileDestination | undefined,
  files: SteerwrightApi['files'],
): FileIntake | undefined;
export function useFileIntake(
  destination: FileDestination | undefined,
  files: SteerwrightApi['files'],
): FileIntake | undefined {
  const key = destination?.key ?? '';
  const pending = useIntakeStore((state) => state.pending[key] ?? NONE);
  const status = useIntakeStore((state) => state.status[key] ?? '');
  // Tested only after the hooks, which React needs to run in the same order at each render.
  return (
    destination && {
      enabled: destination.accepts,
      pending,
      status,
      onFiles: (given) => void giveFiles(destination, given, files),
      onPick: () => void pickFiles(destination, files),
      onCancel: (id) => cancelPending(key, id),
    }
  );
}
