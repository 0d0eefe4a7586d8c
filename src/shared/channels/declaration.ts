import type { z } from 'zod';

/** Where a channel is answered: by the core wherever it runs, or by the program that shows the window. */
export type Surface = 'core' | 'host';

/** Who may ask a request: only the computer where the core lives, or a paired view as well. */
export type Reach = 'home' | 'views';

export type Effect = 'read' | 'change';

/** One request channel: its positional arguments, its answer, and who may ask it for what. */
export interface ChannelDeclaration {
  /** A tuple schema; trailing members may be optional, and one before a present member travels as null. */
  readonly request: z.ZodTuple;
  readonly response: z.ZodType;
  readonly surface: Surface;
  readonly reach: Reach;
  readonly effect: Effect;
}

export interface PushDeclaration {
  readonly payload: z.ZodType;
  readonly surface: Surface;
}

export type RequestDeclarations = Readonly<Record<`amx:${string}`, ChannelDeclaration>>;
export type PushDeclarations = Readonly<Record<`amx:${string}`, PushDeclaration>>;
