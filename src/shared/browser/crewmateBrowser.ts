import { z } from 'zod';
import { BROWSER_KEYS, SCROLL_DIRECTIONS } from './browserKeys.ts';

const words = z.string().max(10_000);
const ref = z.string().min(1).max(40);
const field = z.strictObject({ ref, text: words });

/** How a page's program is started when nothing answers at its address. */
const startSchema = z.strictObject({
  command: z.string().min(1).max(4000),
  withinSeconds: z.number().positive(),
  /** The folder that the command's shell was in. */
  cwd: z.string().min(1),
});
export type AskedPageStart = z.infer<typeof startSchema>;

/** What each operation takes. The words of a refusal name the command, so these only hold the shapes. */
export const CREWMATE_BROWSER_INPUTS = {
  navigate: z.union([
    z.strictObject({ url: words, start: startSchema.optional() }),
    z.strictObject({ go: z.enum(['back', 'forward', 'reload']) }),
    z.strictObject({ page: z.int() }),
  ]),
  act: z.discriminatedUnion('action', [
    z.strictObject({ action: z.literal('click'), ref }),
    z.strictObject({ action: z.literal('hover'), ref }),
    z.strictObject({ action: z.literal('press'), key: z.enum(BROWSER_KEYS), ref: ref.optional() }),
    z.strictObject({ action: z.literal('set'), ref, text: words }),
    z.strictObject({ action: z.literal('fill'), fields: z.array(field).min(1).max(50) }),
    z.strictObject({ action: z.literal('select'), ref, option: words }),
    z.strictObject({ action: z.literal('drag'), ref, to: ref }),
    z.strictObject({ action: z.literal('upload'), files: z.array(z.string().min(1)).min(1).max(50) }),
    z.strictObject({
      action: z.literal('scroll'),
      direction: z.enum(SCROLL_DIRECTIONS).optional(),
      ref: ref.optional(),
    }),
  ]),
  inspect: z.strictObject({
    from: z.int().optional(),
    find: words.optional(),
    waitFor: words.optional(),
    ref: ref.optional(),
    show: z.enum(['network', 'console']).optional(),
  }),
  capture: z.strictObject({
    name: words.optional(),
    fullPage: z.boolean().optional(),
    ref: ref.optional(),
    reason: words.optional(),
  }),
  pages: z.strictObject({}),
  /** The crewmate needs the captain's help no more. */
  withdraw: z.strictObject({}),
  close: z.strictObject({ page: z.int().optional() }),
} as const;

type Inputs = typeof CREWMATE_BROWSER_INPUTS;
export type CrewmateBrowserOperation = keyof Inputs;
export type CrewmateBrowserInput<Operation extends CrewmateBrowserOperation> = z.infer<Inputs[Operation]>;

/** What a command comes to. Every word is for the crewmate, and none holds what the captain typed. */
export interface TaskBrowserCommandResult {
  /** The whole answer, made of the fields below; or, with `refused`, why there is none. */
  readonly text: string;
  /** `invalid` when the ask itself was malformed. */
  readonly refused?: 'refused' | 'invalid';
  readonly page?: {
    readonly title: string;
    readonly url: string;
    /** The book that the page's refs are from, such as "g3". */
    readonly refs?: string;
    /** How many controls have a ref. */
    readonly controls: number;
    /** How many errors the page logged. */
    readonly errors: number;
  };
  /** What the command did, and whether the page moved. */
  readonly did?: string;
  /** What happened since the last answer, and the part of the page that this answer shows. */
  readonly body?: string;
  /** How to read on, each with a whole command in backticks. */
  readonly next?: readonly string[];
  readonly picture?: {
    readonly path: string;
    readonly width: number;
    readonly height: number;
    /** What it shows: "the visible page". */
    readonly what: string;
  };
  /** The picture as base64, for a caller that looks at it at once. */
  readonly image?: { readonly data: string; readonly mimeType: 'image/png' };
  /** The rows of a network or console read. */
  readonly diagnostics?: readonly string[];
  readonly pages?: readonly { readonly title: string; readonly url: string }[];
}

/**
 * A task's browser as its crewmate drives it. Commands of one task run one after another, in the order in which they
 * came, and none while the captain holds the page.
 */
export type CrewmateBrowser = {
  readonly [Operation in CrewmateBrowserOperation]: (
    input: CrewmateBrowserInput<Operation>,
  ) => Promise<TaskBrowserCommandResult>;
};
