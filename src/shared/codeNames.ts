/**
 * Every spelling of the app's own names in code and markup. The app was once called Steerwright 3000, and
 * saved work, personal panels and computers that were not updated still hold the names of that edition:
 * they are read in both spellings and written in this app's own.
 */

/** Whose names: this app's, or those of the earlier edition. */
export type Spelling = 'amx' | 'zw';

/** An installed app, or a run or package made from source, which never shares an installed app's places. */
export type BuildFlavor = 'release' | 'dev';

export interface AppIdentity {
  readonly spelling: Spelling;
  readonly name: string;
  /** What the system files the app's windows, services and files under. */
  readonly bundleId: string;
  /** The npm scope under which a personal panel's code imports the app's modules. */
  readonly moduleScope: string;
}

export const APP_IDENTITIES = {
  amx: {
    spelling: 'amx',
    name: 'Ambrovex',
    bundleId: 'com.ambrovex.desktop',
    moduleScope: '@ambrovex/',
  },
  zw: {
    spelling: 'zw',
    name: 'Steerwright 3000',
    bundleId: 'com.steerwright3000.desktop',
    moduleScope: '@zw3000/',
  },
} as const satisfies Readonly<Record<Spelling, AppIdentity>>;

export const OWN_IDENTITY: AppIdentity = APP_IDENTITIES.amx;

/** The spellings that reading accepts, this app's first. */
const SPELLINGS = ['amx', 'zw'] as const satisfies readonly Spelling[];

/** The data folders, inside the system's folder for application data. */
export const USER_DATA_FOLDERS = {
  amx: { release: 'ambrovex', dev: 'ambrovex-dev' },
  zw: { release: 'steerwright-3000', dev: 'steerwright-3000-dev' },
} as const satisfies Readonly<Record<Spelling, Readonly<Record<BuildFlavor, string>>>>;

/** Channels that every peer knows only under their first name. */
const CHANNELS_KEPT_AS_THEY_ARE: readonly string[] = [
  'zw:steerwright:update',
  'zw:steerwright:update-download',
  'zw:steerwright:update-progress',
];

/** The attributes that mark parts of a card body or a page, each written "data-amx-" and its name. */
export const HOOKS = [
  'call-body',
  'current',
  'demo',
  'demo-duration',
  'draft',
  'entry',
  'expand',
  'expand-switch',
  'expanded',
  'held',
  'lit',
  'merge-held',
  'no-picture',
  'noted',
  'part',
  'picture',
  'pictures-more',
  'play',
  'pointing',
  'preview',
  'provenance',
  'retired',
  'said',
  'sound',
  'stage',
  'stage-still',
  'standing',
  'target',
  'task',
  'tradeoff',
  'tradeoff-axis',
  'tradeoff-cell',
  'tradeoff-chart',
  'tradeoff-current',
  'tradeoff-pick',
  'tradeoff-plane',
  'tradeoff-recommended',
  'tradeoff-shape',
  'tradeoff-table',
  'tradeoff-x',
  'tradeoff-y',
] as const;
export type Hook = (typeof HOOKS)[number];

/** The classes that card bodies and find marks are styled by, each written "amx-" and its name. */
export const HOOK_CLASSES = [
  'ask-input',
  'check-outside',
  'facts',
  'find',
  'find-current',
  'foot-alone',
  'foot-k',
  'foot-rest',
  'foot-state',
  'foot-v',
  'map',
  'mono',
  'muted',
  'note',
  'note-current',
  'pictures',
] as const;
export type HookClass = (typeof HOOK_CLASSES)[number];

/** An element's attributes, as a page's elements and the HTML parser both give them. */
export type HookAttributes = Iterable<{ readonly name: string; readonly value: string }>;

/** A name that starts with this app's short name, in every spelling that reading accepts, its own first. */
export function readSpellings(name: string): readonly string[] {
  return SPELLINGS.map((spelling) => inSpelling(name, spelling));
}

/** Whose spelling a channel, hook class or other name that starts with the app's short name is written in. */
export function spellingFor(name: string): Spelling | undefined {
  return SPELLINGS.find((spelling) => name.startsWith(`${spelling}:`) || name.startsWith(`${spelling}-`));
}

/** A channel as this app names it, whatever spelling the client asked it in. */
// Waits for clients that speak the earlier edition's names.
export function ownChannel(channel: string): string {
  return CHANNELS_KEPT_AS_THEY_ARE.includes(channel) ? channel : inSpelling(channel, 'amx');
}

/** A channel as a client of that spelling names it. */
// Waits for clients that speak the earlier edition's names.
export function channelIn(channel: string, spelling: Spelling): string {
  return CHANNELS_KEPT_AS_THEY_ARE.includes(channel) ? channel : inSpelling(channel, spelling);
}

/** The module a personal panel's import means, in this app's name; nothing for a module that isn't the app's. */
export function ownHostModule(specifier: string): string | undefined {
  const scope = SPELLINGS.map((spelling) => APP_IDENTITIES[spelling].moduleScope).find((own) =>
    specifier.startsWith(own),
  );
  return scope === undefined ? undefined : OWN_IDENTITY.moduleScope + specifier.slice(scope.length);
}

/** The attribute a hook is written as. */
export function hookAttribute<Name extends Hook>(hook: Name): `data-amx-${Name}` {
  return `data-amx-${hook}`;
}

/** The class a style hook is written as. */
export function hookClass<Name extends HookClass>(name: Name): `amx-${Name}` {
  return `amx-${name}`;
}

export function hasHook(attributes: HookAttributes, hook: Hook): boolean {
  return hookValue(attributes, hook) !== undefined;
}

/** What an element's hook holds; this app's spelling wins where an element carries both. */
export function hookValue(attributes: HookAttributes, hook: Hook): string | undefined {
  const written = [...attributes];
  for (const name of hookAttributes(hook)) {
    const attribute = written.find((one) => one.name === name);
    if (attribute !== undefined) return attribute.value;
  }
  return undefined;
}

export function hasHookClass(attributes: HookAttributes, name: HookClass): boolean {
  const classes = [...attributes].find((one) => one.name === 'class')?.value.split(/\s+/) ?? [];
  return readSpellings(hookClass(name)).some((spelled) => classes.includes(spelled));
}

/** A selector of the elements that carry a hook, in any spelling; it can be joined with others as it is. */
export function hookSelector(hook: Hook, value?: string): string {
  const test = value === undefined ? '' : `="${value.replace(/["\\]/g, '\\$&').replace(/\n/g, '\\a ')}"`;
  return `:is(${hookAttributes(hook)
    .map((name) => `[${name}${test}]`)
    .join(', ')})`;
}

/** The attribute of a hook in every spelling that reading accepts, this app's first. */
export function hookAttributes(hook: Hook): readonly string[] {
  return SPELLINGS.map((spelling) => `data-${spelling}-${hook}`);
}

/** Whose app a Mac's application bundle is, by the bundle's name or path. */
// Waits for the app on a Mac.
export function spellingOfMacApp(bundle: string): Spelling | undefined {
  const name = bundle.replace(/\/+$/, '').split('/').at(-1);
  return SPELLINGS.find((spelling) => name === `${APP_IDENTITIES[spelling].name}.app`);
}

/** What the system's service manager knows a work computer's background service as. */
export function workLabelOf(spelling: Spelling, flavor: BuildFlavor): string {
  const { bundleId } = APP_IDENTITIES[spelling];
  return flavor === 'release' ? `${bundleId}.work` : `${bundleId}.dev.work`;
}

/** The labels a work computer's background service may still run under, this app's first. */
// Waits for computers that run work in the background.
export function workLabels(flavor: BuildFlavor): readonly string[] {
  return SPELLINGS.map((spelling) => workLabelOf(spelling, flavor));
}

function inSpelling(name: string, spelling: Spelling): string {
  const written = spellingFor(name);
  return written === undefined ? name : spelling + name.slice(written.length);
}
