import { z } from 'zod';

/** A page's viewport, in CSS pixels. */
export const taskBrowserSizeSchema = z.strictObject({
  width: z.int().min(200).max(4096),
  height: z.int().min(200).max(4096),
});
export type TaskBrowserSize = z.infer<typeof taskBrowserSizeSchema>;

/** The size that a page opens at. */
export const TASK_BROWSER_PAGE: TaskBrowserSize = { width: 1280, height: 800 };

/** Names one browser of a task: the run of the app that opened it, and its place among the task's browsers of that run. */
export const taskBrowserHandleSchema = z.strictObject({
  session: z.string().min(1).max(100),
  generation: z.int().min(1),
});
export type TaskBrowserHandle = z.infer<typeof taskBrowserHandleSchema>;

const place = { x: z.number(), y: z.number() };
const modifiers = z.int().min(0).max(15);

/** What the captain does on the page while it is theirs, in page pixels. `modifiers` are the DevTools protocol's bits. */
export const taskBrowserInputSchema = z.discriminatedUnion('kind', [
  z.strictObject({
    kind: z.literal('pointer'),
    type: z.enum(['down', 'up', 'move']),
    ...place,
    button: z.enum(['none', 'left', 'middle', 'right']),
    clickCount: z.int().min(0).max(3),
    modifiers,
  }),
  z.strictObject({ kind: z.literal('wheel'), ...place, deltaX: z.number(), deltaY: z.number(), modifiers }),
  /** A key as the window's own event names it. What it types comes with it. */
  z.strictObject({
    kind: z.literal('key'),
    type: z.enum(['down', 'up']),
    key: z.string().max(40),
    code: z.string().max(40),
    keyCode: z.int().min(0).max(255),
    text: z.string().max(8).optional(),
    modifiers,
  }),
  /** Text that is put in as a whole: what the captain pastes, or an input method composed. */
  z.strictObject({ kind: z.literal('text'), text: z.string().max(100_000) }),
  z.strictObject({ kind: z.enum(['back', 'forward', 'reload']) }),
]);
export type TaskBrowserInput = z.infer<typeof taskBrowserInputSchema>;

export const TASK_BROWSER_STOPS = ['crewmate', 'captain', 'idle', 'gone', 'task-closed'] as const;
export type TaskBrowserStop = (typeof TASK_BROWSER_STOPS)[number];

/** `once` lets the site have what it asks for this time alone. */
export const TASK_BROWSER_ASK_ANSWERS = ['once', 'not-now'] as const;
export type TaskBrowserAskAnswer = (typeof TASK_BROWSER_ASK_ANSWERS)[number];

/** A sign-in that the captain kept, as lists carry it. */
export const savedSignInSchema = z.object({
  site: z.string(),
  id: z.string(),
  savedAt: z.number(),
  /** A later task uses it without asking. */
  automatic: z.boolean(),
  /** When a crewmate last said that it didn't sign its page in. */
  failedAt: z.number().optional(),
});
export type SavedSignIn = z.infer<typeof savedSignInSchema>;

export const offeredSignInSchema = savedSignInSchema.pick({ site: true, savedAt: true, failedAt: true });
export type OfferedSignIn = z.infer<typeof offeredSignInSchema>;

const namedPage = z.object({ site: z.string(), title: z.string() });

/** A task's browser as its record, its cards and the window's view know it. */
export const taskBrowserFactSchema = z.discriminatedUnion('state', [
  z.object({
    state: z.literal('open'),
    ...taskBrowserHandleSchema.shape,
    /** Host and port of the page that the commands act on. */
    site: z.string(),
    url: z.string(),
    title: z.string(),
    /** Absent while the crewmate drives, or nobody. */
    control: z.enum(['waiting', 'taking', 'captain']).optional(),
    /** With more than one page: the place of the selected one, the first being 1, and every page. */
    page: z.int().optional(),
    pages: z.array(namedPage).optional(),
    /** What the crewmate did last, in a few lower-case words. */
    did: z.string().optional(),
    size: taskBrowserSizeSchema,
    /** The page is one of the profile in which the captain's sign-ins are kept. */
    kept: z.literal(true).optional(),
    /** The site that the question of keeping a sign-in names, and the rule that it has already. */
    keepAs: z.string().optional(),
    rule: z.enum(['ask', 'automatic']).optional(),
    offer: offeredSignInSchema.optional(),
    /** The sites whose kept sign-ins this browser was given. */
    saved: z.array(z.string()).optional(),
    /** What a site asks of the captain, as a whole sentence. */
    ask: z.object({ id: z.string(), kind: z.string(), text: z.string() }).optional(),
    /** How the last ask ended, where the captain should know. */
    told: z.string().optional(),
  }),
  z.object({
    state: z.literal('stopped'),
    ...taskBrowserHandleSchema.shape,
    site: z.string(),
    url: z.string(),
    stopped: z.enum(TASK_BROWSER_STOPS),
    at: z.number(),
    /** It was open when the app quit. */
    quit: z.literal(true).optional(),
    /** The program that serves its page is on its way, and the browser opens after it. */
    starting: z.literal(true).optional(),
  }),
]);
export type TaskBrowserFact = z.infer<typeof taskBrowserFactSchema>;

export function canOpenAgain(fact: TaskBrowserFact): boolean {
  return fact.state === 'stopped' && fact.stopped !== 'task-closed';
}

/** One picture of the selected page, in the page's own pixels. */
export const taskBrowserFrameSchema = z.object({
  taskId: z.string(),
  /** JPEG as base64. */
  picture: z.string(),
  width: z.int(),
  height: z.int(),
});
export type TaskBrowserFrame = z.infer<typeof taskBrowserFrameSchema>;
