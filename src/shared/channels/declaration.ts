import type { z } from 'zod';

/** Where a channel is answered: by the core wherever it runs, or by the program that shows the window. */
export type Surface = 'core' | 'host';

/** Who may ask a request: only the computer where the core lives, a paired view as well, or only computers that run work. */
export type Reach = 'home' | 'views' | 'work';

/** Whether answering may change anything. */
export type Effect = 'read' | 'change';

interface Access {
  readonly surface: Surface;
  readonly reach: Reach;
  readonly effect: Effect;
}

/** One request channel: its positional arguments, its answer, and who may ask it for what. */
export interface ChannelDeclaration extends Access {
  /** A tuple schema; trailing members may be optional, and one before a present member travels as null. */
  readonly request: z.ZodTuple;
  readonly response: z.ZodType;
}

export interface PushDeclaration {
  readonly payload: z.ZodType;
  readonly surface: Surface;
}

export type RequestDeclarations = Readonly<Record<`amx:${string}`, ChannelDeclaration>>;
export type PushDeclarations = Readonly<Record<`amx:${string}`, PushDeclaration>>;

/** Asked of the core by this computer's window and by paired views. */
export const viewsRead = { surface: 'core', reach: 'views', effect: 'read' } as const satisfies Access;
export const viewsChange = { surface: 'core', reach: 'views', effect: 'change' } as const satisfies Access;
/** Asked of the core only on the computer where it lives. */
export const homeRead = { surface: 'core', reach: 'home', effect: 'read' } as const satisfies Access;
export const homeChange = { surface: 'core', reach: 'home', effect: 'change' } as const satisfies Access;
/** Asked of the core by computers that run its work, and by nobody else. */
export const workRead = { surface: 'core', reach: 'work', effect: 'read' } as const satisfies Access;
export const workChange = { surface: 'core', reach: 'work', effect: 'change' } as const satisfies Access;
/** Answered by the window's own program. */
export const hostRead = { surface: 'host', reach: 'home', effect: 'read' } as const satisfies Access;
export const hostChange = { surface: 'host', reach: 'home', effect: 'change' } as const satisfies Access;
