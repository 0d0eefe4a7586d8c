import { create } from 'zustand';

export interface PendingFile {
  readonly id: string;
  readonly name: string;
}

interface IntakeState {
  /** The files being prepared, by the key of their destination; a destination without any has no entry. */
  readonly pending: Readonly<Record<string, readonly PendingFile[]>>;
  /** What was last announced about a destination's files. */
  readonly status: Readonly<Record<string, string>>;
}

/** Which files of the whole window are still being prepared. */
export const useIntakeStore = create<IntakeState>()(() => ({ pending: {}, status: {} }));

export function addPending(key: string, files: readonly PendingFile[]): void {
  setPending(key, (pending) => [...pending, ...files]);
}

/** Drops a file that is being prepared: what it becomes is not added. */
export function cancelPending(key: string, id: string): void {
  setPending(key, (pending) => pending.filter((file) => file.id !== id));
}

export function isPending(key: string, id: string): boolean {
  return pendingOf(key).some((file) => file.id === id);
}

/** Whether a message has to wait for its files. */
export function isPreparing(key: string): boolean {
  return pendingOf(key).length > 0;
}

export function announce(key: string, words: string): void {
  useIntakeStore.setState(({ status }) => ({ status: { ...status, [key]: words } }));
}

function pendingOf(key: string): readonly PendingFile[] {
  return useIntakeStore.getState().pending[key] ?? [];
}

function setPending(key: string, change: (pending: readonly PendingFile[]) => readonly PendingFile[]): void {
  useIntakeStore.setState(({ pending: { [key]: own = [], ...others } }) => {
    const changed = change(own);
    return { pending: changed.length === 0 ? others : { ...others, [key]: changed } };
  });
}
