import type { PersonalExtensions } from './extensions/personalExtensions.ts';

export interface StartedPersonal {
  readonly personalExtensions: PersonalExtensions;
  readonly closing: AsyncDisposableStack;
}

/** Builds the panels that are there, and from then on what changes of them. */
export function startPersonal({ personalExtensions, closing }: StartedPersonal): void {
  closing.defer(() => personalExtensions.dispose());
  personalExtensions.start().catch((error: unknown) => {
    console.error("[personal] The captain's panels could not be built:", error);
  });
}
