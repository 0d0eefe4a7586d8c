import { z } from 'zod';
import type { StoreValue } from '../../../shared/panels/panelStore.ts';

/** What runs at most once a minute, whatever a panel's server module asks for. */
export const MIN_BACKGROUND_INTERVAL_MS = 60_000;

const failed = z.object({ ok: z.literal(false), message: z.string() });

/**
 * What the process of a panel's server module says. Whoever wrote that module can send anything in its place, so each
 * message is checked.
 */
export const panelChildMessageSchema = z.union([
  /** Its event loop is free. */
  z.object({ type: z.literal('beat') }),
  z.object({
    type: z.literal('loaded'),
    actions: z.array(z.string()),
    /** `everyMs` is how often a job runs, `declaredMs` how often its module asks for it. */
    background: z.array(z.object({ id: z.string(), everyMs: z.number(), declaredMs: z.number() })),
  }),
  /** The module can't be loaded. */
  z.object({ type: z.literal('failed'), message: z.string() }),
  z.object({ type: z.literal('result'), call: z.int(), ok: z.literal(true), value: z.unknown() }),
  z.object({ type: z.literal('result'), call: z.int(), ...failed.shape }),
  z.object({ type: z.literal('ask'), ask: z.int(), op: z.string(), input: z.array(z.unknown()) }),
  z.object({ type: z.literal('ran'), task: z.string(), ok: z.literal(true) }),
  z.object({ type: z.literal('ran'), task: z.string(), ...failed.shape }),
]);
export type PanelChildMessage = z.input<typeof panelChildMessageSchema>;

/** What the process is told, the module to load before everything else. */
export type PanelParentMessage =
  | PanelStartMessage
  | {
      readonly type: 'invoke';
      readonly call: number;
      readonly action: string;
      readonly input?: StoreValue | undefined;
    }
  | { readonly type: 'answer'; readonly ask: number; readonly ok: true; readonly value: StoreValue }
  | { readonly type: 'answer'; readonly ask: number; readonly ok: false; readonly message: string };

export interface PanelStartMessage {
  readonly type: 'start';
  /** The address of the compiled module. */
  readonly entry: string;
  readonly beatMs: number;
  readonly minIntervalMs: number;
  /** The addresses of the app's modules, by the names under which panels import them. */
  readonly modules: Readonly<Record<string, string>>;
  /** The module is somebody else's. */
  readonly confined: boolean;
}
