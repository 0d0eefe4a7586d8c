import type { Slice } from './slice.ts';

/** A task whose summary is shown beside something in the window that names it. */
export interface PeekedTask {
  readonly taskId: string;
  /** The box of what names it, in the window's pixels. */
  readonly box: {
    readonly top: number;
    readonly right: number;
    readonly bottom: number;
    readonly left: number;
  };
  /** It names many tasks one below another: the summary stands at its side, where it hides none of them. */
  readonly isList?: boolean;
}

export interface PeekSlice {
  readonly peekedTask: PeekedTask | null;
  /** Shows the summary for as long as the pointer rests on what names the task; null when it leaves. */
  readonly peekTask: (task: PeekedTask | null) => void;
}

export const peekSlice: Slice<PeekSlice, object> = ({ set }) => ({
  peekedTask: null,
  peekTask: (task) => set((state) => (state.peekedTask === task ? state : { ...state, peekedTask: task })),
});
