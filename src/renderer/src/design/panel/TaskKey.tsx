import './TaskKey.css';

/** Quiet keys take the colour of the words around them until the pointer rests on them. */
export type TaskKeyLook = 'link' | 'quiet';

/** The box of something that a summary is shown beside, in the document's pixels. */
export interface TaskKeyBox {
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
  readonly left: number;
}

export interface TaskKeyProps {
  readonly taskKey: string;
  readonly onOpen: () => void;
  /** Told the key's box while the pointer or the keyboard rests on it, and null when it leaves. */
  readonly onRest?: (box: TaskKeyBox | null) => void;
  readonly look?: TaskKeyLook | undefined;
  /** The task is shown elsewhere now. */
  readonly lit?: boolean;
}

/** A task's key, which opens the task. */
export function TaskKey({ taskKey, onOpen, onRest, look = 'link', lit = false }: TaskKeyProps) {
  const rest = (element: HTMLElement) => {
    const { top, right, bottom, left } = element.getBoundingClientRect();
    onRest?.({ top, right, bottom, left });
  };
  return (
    <button
      type="button"
      className="kit-task-key"
      data-look={look}
      data-lit={lit}
      onClick={onOpen}
      onPointerEnter={({ currentTarget }) => rest(currentTarget)}
      onPointerLeave={() => onRest?.(null)}
      onFocus={({ currentTarget }) => {
        if (currentTarget.matches(':focus-visible')) rest(currentTarget);
      }}
      onBlur={() => onRest?.(null)}
    >
      {taskKey}
    </button>
  );
}
