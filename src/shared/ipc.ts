/*
 * Joins the channel tables of all themes into one contract for requests and one for pushes, and
 * derives everything else from those two objects. The types read each channel's surface, effect
 * and schemas from the contract, and the lists and sets are computed from it once, when the module
 * loads. A request that comes in goes through parseInvokeRequest, which looks up the channel,
 * checks the arguments against its schema and returns the parsed values or throws. A channel is
 * therefore declared in its theme's table alone.
 */
import type { z } from 'zod';
import { activityRequests } from './channels/activity.ts';
import { automationPushes, automationRequests } from './channels/automations.ts';
import { browserPushes, browserRequests } from './channels/browser.ts';
import { cardPushes, cardRequests } from './channels/cards.ts';
import { computerRequests } from './channels/computers.ts';
import { decisionPushes, decisionRequests } from './channels/decisions.ts';
import type { ChannelDeclaration, PushDeclaration } from './channels/declaration.ts';
import { devicePushes, deviceRequests } from './channels/devices.ts';
import { eventPushes } from './channels/events.ts';
import { integrationPushes, integrationRequests } from './channels/integrations.ts';
import { knowledgePushes, knowledgeRequests } from './channels/knowledge.ts';
import { modelPushes, modelRequests } from './channels/models.ts';
import { observeRequests } from './channels/observe.ts';
import { ownWindowPushes, ownWindowRequests } from './channels/ownWindow.ts';
import { panelPushes, panelRequests } from './channels/panels.ts';
import { projectPushes, projectRequests } from './channels/projects.ts';
import { resetRequests } from './channels/reset.ts';
import { runbookPushes, runbookRequests } from './channels/runbooks.ts';
import { secretRequests } from './channels/secrets.ts';
import { settingsPushes, settingsRequests } from './channels/settings.ts';
import { shellPushes, shellRequests } from './channels/shell.ts';
import { signInPushes, signInRequests } from './channels/signIns.ts';
import { talkRequests } from './channels/talk.ts';
import { taskPushes, taskRequests } from './channels/tasks.ts';
import { updatePushes, updateRequests } from './channels/updates.ts';
import { workRequests } from './link/workRequests.ts';

export { PROTOCOL_VERSION, VIEW_FLOOR } from './contract/version.ts';

/** Every request channel, in declaration order. Each theme module adds one line here. */
export const invokeContract = {
  ...activityRequests,
  ...automationRequests,
  ...browserRequests,
  ...cardRequests,
  ...computerRequests,
  ...decisionRequests,
  ...integrationRequests,
  ...knowledgeRequests,
  ...deviceRequests,
  ...modelRequests,
  ...observeRequests,
  ...ownWindowRequests,
  ...panelRequests,
  ...projectRequests,
  ...resetRequests,
  ...runbookRequests,
  ...secretRequests,
  ...settingsRequests,
  ...shellRequests,
  ...signInRequests,
  ...talkRequests,
  ...taskRequests,
  ...updateRequests,
  ...workRequests,
} as const satisfies Readonly<Record<`amx:${string}`, ChannelDeclaration>>;

/** Every push channel. Each theme module adds one line here. */
export const pushContract = {
  ...automationPushes,
  ...browserPushes,
  ...cardPushes,
  ...taskPushes,
  ...decisionPushes,
  ...integrationPushes,
  ...knowledgePushes,
  ...devicePushes,
  ...eventPushes,
  ...modelPushes,
  ...ownWindowPushes,
  ...panelPushes,
  ...projectPushes,
  ...runbookPushes,
  ...settingsPushes,
  ...shellPushes,
  ...signInPushes,
  ...updatePushes,
} as const satisfies Readonly<Record<`amx:${string}`, PushDeclaration>>;

/**
 * The contract is checked with satisfies and not annotated, so each channel keeps its own literal
 * surface and effect; with a plain annotation the types below could no longer tell channels apart.
 */
type InvokeContract = typeof invokeContract;
type PushContract = typeof pushContract;

export type InvokeChannel = keyof InvokeContract;
export type PushChannel = keyof PushContract;

/**
 * Maps each channel to its own name or to never, then indexes by all the keys, which leaves a
 * union of the names that fit, since never vanishes from a union.
 */
type OnSurface<Table extends Readonly<Record<string, { surface: string }>>, S extends string> = {
  [Channel in keyof Table]: Table[Channel]['surface'] extends S ? Channel : never;
}[keyof Table];

export type CoreInvokeChannel = OnSurface<InvokeContract, 'core'>;
export type HostInvokeChannel = OnSurface<InvokeContract, 'host'>;
export type CorePushChannel = OnSurface<PushContract, 'core'>;
/** The requests whose answer may change something. */
export type ChangingChannel = {
  [Channel in InvokeChannel]: InvokeContract[Channel]['effect'] extends 'change' ? Channel : never;
}[InvokeChannel];
/**
 * Takes from the core channels only, so a work channel declared on another surface is not in it.
 */
export type WorkInvokeChannel = Extract<CoreInvokeChannel, `amx:work:${string}`>;

/** A channel's arguments as parsed: what its handler receives. */
export type InvokeRequest<Channel extends InvokeChannel> = z.output<InvokeContract[Channel]['request']>;
/** A channel's arguments as a caller writes them. */
export type InvokeArguments<Channel extends InvokeChannel> = z.input<InvokeContract[Channel]['request']>;
export type InvokeResponse<Channel extends InvokeChannel> = z.output<InvokeContract[Channel]['response']>;
export type PushPayload<Channel extends PushChannel> = z.output<PushContract[Channel]['payload']>;

/**
 * Object.keys gives plain strings, hence the cast. Should two tables declare the same channel, the
 * later spread's declaration wins while the name keeps its first place in the order.
 */
export const INVOKE_CHANNELS = Object.keys(invokeContract) as readonly InvokeChannel[];
export const PUSH_CHANNELS = Object.keys(pushContract) as readonly PushChannel[];

/**
 * The predicate is a function declaration, so it can be used above its text, but it reads
 * invokeContract, which must already be initialized here.
 */
export const CORE_INVOKE_CHANNELS = INVOKE_CHANNELS.filter(isCoreInvokeChannel);
export const CORE_PUSH_CHANNELS = PUSH_CHANNELS.filter(
  (channel): channel is CorePushChannel => declarationOfPush(channel).surface === 'core',
);
/**
 * Filtered from the core channels, so a host channel stays out whatever its reach says.
 */
export const VIEW_INVOKE_CHANNELS = CORE_INVOKE_CHANNELS.filter(
  (channel) => declarationOf(channel).reach === 'views',
);

/** What a home lists as its capabilities in its healthcheck. */
export const HOME_CAPABILITIES = ['connection'] as const;

const viewChannels: ReadonlySet<string> = new Set(VIEW_INVOKE_CHANNELS);

/**
 * Own properties only: a name such as "toString", which every object inherits, is no channel.
 */
export function isInvokeChannel(channel: string): channel is InvokeChannel {
  return Object.hasOwn(invokeContract, channel);
}

export function isCoreInvokeChannel(channel: string): channel is CoreInvokeChannel {
  // The first test must come first: an unknown name has no declaration, and reading its surface
  // would throw.
  return isInvokeChannel(channel) && declarationOf(channel).surface === 'core';
}

/**
 * Unknown names are simply absent from the set and give false.
 */
export function isViewInvokeChannel(channel: string): boolean {
  return viewChannels.has(channel);
}

export function isWorkInvokeChannel(channel: string): channel is WorkInvokeChannel {
  return channel.startsWith('amx:work:') && isCoreInvokeChannel(channel);
}

/**
 * Widens the channel's exact declaration to the common type, so callers can read surface, reach or
 * request without knowing which channel they hold.
 */
export function declarationOf(channel: InvokeChannel): ChannelDeclaration {
  return invokeContract[channel];
}

export function declarationOfPush(channel: PushChannel): PushDeclaration {
  return pushContract[channel];
}

/**
 * The arguments of one request as its channel declares them. A request that does not fit is refused whole
 * with a text that begins "Rejected" and the channel, so nothing of it reaches a handler.
 */
export function parseInvokeRequest<Channel extends InvokeChannel>(
  channel: Channel,
  args: readonly unknown[],
): InvokeRequest<Channel>;
/**
 * Callers see only the typed signature above; this one takes any string because a name that
 * arrives at run time may be no channel at all.
 */
export function parseInvokeRequest(channel: string, args: readonly unknown[]): unknown {
  if (!isInvokeChannel(channel)) throw new Error(`Rejected ${channel}: unknown request`);
  const parsed = declarationOf(channel).request.safeParse(args);
  // Hands back what the schema produced, not the arguments as they came.
  if (parsed.success) return parsed.data;
  throw new Error(`Rejected ${channel}: ${refusalReason(parsed.error)}`);
}

/** A field that names its own limit says so in a person's words; everything else is just malformed. */
function refusalReason(error: z.ZodError): string {
  return limitNamedIn(error.issues) ?? 'malformed request';
}

function limitNamedIn(issues: readonly z.core.$ZodIssue[]): string | undefined {
  // The first issue that names a limit wins, searched depth first. A failed union hides its
  // reasons in one list of issues per branch, so these are flattened and searched in turn: a limit
  // broken inside one branch still gives "text is longer than 100000 characters" and not just
  // "malformed request".
  for (const issue of issues) {
    if (issue.code === 'custom' && issue.params?.namesLimit === true) return issue.message;
    const inner = issue.code === 'invalid_union' ? limitNamedIn(issue.errors.flat()) : undefined;
    if (inner !== undefined) return inner;
  }
  return undefined;
}
