import type { z } from 'zod';
import type { InvokeArguments, InvokeChannel, InvokeResponse, PushChannel } from '../ipc.ts';
import type { ZwEvent } from '../records/event.ts';

/** What a read may reach for whoever holds it. The host says so, never the reader. */
export interface ReadGrant {
  /** The published views that its queries may name. */
  readonly sql?: readonly string[] | undefined;
}

/** What says that a value may have changed since it was read. */
export interface Invalidation<Args> {
  readonly events?: (event: ZwEvent, args: Args) => boolean;
  /** Pushes that mean the same by arriving. */
  readonly pushes?: readonly PushChannel[];
  /** For what nothing announces. */
  readonly everyMs?: number;
  /** The least time between two reads, for one that costs the home much. */
  readonly atMostEveryMs?: number;
}

/** A value of the home that panels, cards and the window itself hold by name, and hear again when it changes. */
export interface NamedRead {
  readonly channel: InvokeChannel;
  /** Strict, so that a reader can compose nothing that it wasn't given. */
  readonly args: z.ZodType;
  toRequest(args: unknown, grant: ReadGrant): readonly unknown[];
  readonly invalidate: Invalidation<never>;
  /** Whether a reader that holds one answer learns nothing from the other. */
  sameValue?(one: unknown, other: unknown): boolean;
  /** The home pushes the value itself, so the window holds it and asks only for the first. */
  readonly isPushed?: true;
  /** What is handed on of the answer, where that isn't all of it. */
  readonly shown?: { readonly schema: z.ZodType; of(answer: unknown): unknown };
}

interface TypedRead<Channel extends InvokeChannel, Args extends z.ZodType, Shown extends z.ZodType>
  extends Omit<NamedRead, 'channel' | 'args' | 'toRequest' | 'invalidate' | 'shown'> {
  readonly channel: Channel;
  readonly args: Args;
  toRequest(args: z.output<Args>, grant: ReadGrant): InvokeArguments<Channel>;
  readonly invalidate: Invalidation<z.output<Args>>;
  readonly shown?: {
    readonly schema: Shown;
    of(answer: InvokeResponse<Channel>): z.output<Shown>;
  };
}

/** Checks a read against the channel and the schemas that it names, and keeps which they are. */
export function namedRead<
  const Channel extends InvokeChannel,
  Args extends z.ZodType,
  Shown extends z.ZodType = never,
>(read: TypedRead<Channel, Args, Shown>): TypedRead<Channel, Args, Shown> {
  return read;
}
