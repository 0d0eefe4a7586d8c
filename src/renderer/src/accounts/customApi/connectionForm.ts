/*
 * Turns a saved connection or an entry of the connection file into the text a form edits, and the
 * edited form back into a draft. Opening and drafting take the same seed, because the draft also
 * names the account it replaces and the file entry it came from, which the form doesn't hold.
 * Approvals are stored with the key they were given for and reach the draft while that key still
 * stands. Failure categories are mapped here to the place in the form where they are told.
 */
import type { CustomApiFailureCategory } from '../../../../shared/customApiFailure.ts';
import type {
  CustomApiDraft,
  CustomApiModel,
  CustomApiProtocol,
  CustomApiView,
  CustomFileDefinition,
  CustomListedModel,
} from '../../../../shared/records/customApi.ts';

/**
 * A model as it is edited. Limits and prices stay text until the draft is made, so half-typed
 * numbers are left as they are.
 */
export interface ModelRow {
  /** Its own in the form. */
  readonly row: number;
  readonly id: string;
  readonly context: string;
  readonly output: string;
  readonly reasoning: NonNullable<CustomApiModel['reasoning']> | '';
  readonly cacheRetention: NonNullable<CustomApiModel['cacheRetention']> | '';
  readonly name: string;
  /**
   * An empty string means no price was given, which differs from "0".
   */
  readonly prices: Readonly<Record<Price, string>>;
  /** What the form has no field for, as the connection file states it. */
  readonly facts: Pick<CustomApiModel, 'input' | 'compaction'>;
  readonly isChecked: boolean;
}

export type Price = 'input' | 'output' | 'cacheRead' | 'cacheWrite';
/**
 * The order is free, but a price missing from this list would not count when a model is tested for
 * having prices at all.
 */
export const PRICES = ['input', 'output', 'cacheRead', 'cacheWrite'] as const satisfies readonly Price[];

export interface HeaderRow {
  readonly row: number;
  readonly name: string;
  readonly value: string;
  readonly secret: boolean;
  /** Its secret value is saved, and the home alone has it. */
  readonly isSaved: boolean;
}

export type Approval = 'certificates' | 'exception' | 'http';

export interface ConnectionForm {
  readonly label: string;
  readonly baseUrl: string;
  readonly protocol: CustomApiProtocol;
  readonly way: 'key' | 'command';
  readonly key: string;
  /**
   * A bearer key is saved already, so an empty key field means "keep it" and not "no key".
   */
  readonly keepsKey: boolean;
  readonly command: string;
  readonly refreshSeconds: string;
  readonly headers: readonly HeaderRow[];
  readonly pem: string;
  readonly fingerprints: readonly string[];
  /** The key as it was typed when each was given: an approval is for that key alone. */
  readonly approvals: Readonly<Partial<Record<Approval, string>>>;
  readonly models: readonly ModelRow[];
}

/** What the form is opened on: a saved connection, an entry of the connection file, or both when it is approved again. */
export interface FormSeed {
  readonly saved?: CustomApiView | undefined;
  readonly file?: { readonly name: string; readonly definition: CustomFileDefinition } | undefined;
}

/**
 * Shared by all forms of the page, so a row number isn't given twice. Errors are kept by it, and
 * positions would shift when rows come or go.
 */
let rows = 0;
export function nextRow(): number {
  rows += 1;
  return rows;
}

/**
 * Builds the text fields from the seed. It takes fresh row numbers, so two calls with one seed
 * give forms that differ in them.
 */
export function formOf({ saved, file }: FormSeed): ConnectionForm {
  // The file wins for label, address, protocol and models. The credential and certificates come
  // from the saved connection alone.
  const from = file?.definition ?? saved;
  const credential = saved?.credential;
  const secrets = saved?.headers.filter(({ secret }) => secret) ?? [];
  // The file's headers replace the saved plain ones, while the saved secret ones are added behind
  // them, so that approving a file entry again doesn't lose them.
  const given = file ? [...file.definition.headers, ...secrets] : (saved?.headers ?? []);
  return {
    label: from?.label ?? '',
    baseUrl: from?.baseUrl ?? '',
    protocol: from?.protocol ?? 'openai-completions',
    way: credential?.kind === 'command' ? 'command' : 'key',
    key: '',
    keepsKey: credential?.kind === 'bearer',
    command: credential?.kind === 'command' ? credential.command : '',
    refreshSeconds: String(credential?.kind === 'command' ? credential.refreshSeconds : 300),
    headers: given.map((header) => ({
      row: nextRow(),
      name: header.name,
      value: header.value ?? '',
      secret: 'secret' in header && header.secret === true,
      isSaved: header.value === undefined,
    })),
    pem: saved?.certificates?.pem ?? '',
    fingerprints: saved?.certificates?.fingerprints ?? [],
    // They were given for the saved address: the file may name another one now.
    approvals:
      saved?.baseUrl === from?.baseUrl
        ? {
            ...(saved?.certificates && { certificates: '' }),
            ...(saved?.httpApproved && { http: '' }),
            ...(saved?.exception && { exception: '' }),
          }
        : {},
    models: (from?.models ?? []).map((model) => modelRow(model)),
  };
}

/**
 * Fills a row from whatever is known of a model; an empty object gives a blank row. A limit of 0
 * is shown as empty text, which is read back as 0.
 */
export function modelRow(model: Partial<CustomApiModel> & { readonly checked?: boolean }): ModelRow {
  const { id = '', name = '', context, output, reasoning = '', cacheRetention = '', cost } = model;
  // Compared with undefined, so that a price of 0 shows as "0" and a free model stays priced.
  const price = (kind: Price) => (cost?.[kind] === undefined ? '' : String(cost[kind]));
  return {
    row: nextRow(),
    id,
    name,
    context: context ? String(context) : '',
    output: output ? String(output) : '',
    reasoning,
    cacheRetention,
    prices: {
      input: price('input'),
      output: price('output'),
      cacheRead: price('cacheRead'),
      cacheWrite: price('cacheWrite'),
    },
    facts: {
      ...(model.input && { input: model.input }),
      ...(model.compaction && { compaction: model.compaction }),
    },
    isChecked: model.checked === true,
  };
}

/**
 * A listed model may lack its limits. They become 0 here and so empty fields.
 */
export function listedRow({ id, context, output }: CustomListedModel, protocol: CustomApiProtocol): ModelRow {
  return withKnownReasoning(modelRow({ id, context: context ?? 0, output: output ?? 0 }), protocol);
}

/** Models that take levels of effort under these names, wherever they run. */
const TAKES_EFFORT = /(?:^|\/)(?:gpt-5|gpt-oss|o[134])(?:[-.:]|$)/;

/**
 * Presets the reasoning levels by the model's id, but leaves a choice already made alone.
 * "openai/gpt-5-mini" matches, as the name may follow a slash and end at a dash; "gpt-50" doesn't.
 */
export function withKnownReasoning(model: ModelRow, protocol: CustomApiProtocol): ModelRow {
  const isKnown = protocol !== 'anthropic-messages' && TAKES_EFFORT.test(model.id);
  return isKnown && model.reasoning === '' ? { ...model, reasoning: 'low-high' } : model;
}

export function isApproved({ approvals, key }: ConnectionForm, approval: Approval): boolean {
  // A missing approval is undefined and equals no key. Saved approvals are stored as '' and match
  // the empty key field the form opens with, so typing a new key withdraws them.
  return approvals[approval] === key;
}

/**
 * Makes what is sent to the home. Text is trimmed, nameless headers are left out, and a saved
 * header with an empty value goes without one, which tells it from a value that was emptied.
 * Approvals and certificates are left out unless they hold for the present key. Model rows are all
 * kept in order, blank ones too, because check results are matched to them by position.
 */
export function draftOf(form: ConnectionForm, { saved, file }: FormSeed): CustomApiDraft {
  const { label, baseUrl, protocol, pem, fingerprints } = form;
  return {
    label: label.trim(),
    baseUrl: baseUrl.trim(),
    protocol,
    credential: credentialOf(form),
    headers: form.headers
      .filter(({ name }) => name.trim() !== '')
      .map(({ name, value, secret, isSaved }) => ({
        name: name.trim(),
        ...((!isSaved || value !== '') && { value }),
        ...(secret && { secret }),
      })),
    ...(isApproved(form, 'http') && { httpApproved: true }),
    ...(isApproved(form, 'exception') && { exception: true }),
    ...(pem !== '' &&
      isApproved(form, 'certificates') && { certificates: { pem, fingerprints: [...fingerprints] } }),
    models: form.models.map(modelOf),
    ...(saved && { replaces: saved.accountId }),
    ...(file && { file: file.name, definition: file.definition }),
  };
}

function credentialOf({
  way,
  key,
  keepsKey,
  command,
  refreshSeconds,
}: ConnectionForm): CustomApiDraft['credential'] {
  if (way === 'command') {
    // An interval that can't be read, or is 0, falls back to 300, the same value the form starts
    // with.
    return { kind: 'command', settings: { command, refreshSeconds: tokensOf(refreshSeconds) || 300 } };
  }
  // A typed key goes before the saved one; without either, the connection is stated to need no
  // key.
  if (key !== '') return { kind: 'bearer', key };
  return { kind: keepsKey ? 'saved' : 'local-no-key' };
}

function modelOf({
  id,
  name,
  context,
  output,
  reasoning,
  cacheRetention,
  prices,
  facts,
}: ModelRow): CustomApiModel {
  // A decimal comma is read as a point: "0,25" gives 0.25. Text that is no number gives 0.
  const price = (kind: Price) => Number(prices[kind].replace(',', '.')) || 0;
  // One filled price is enough for a cost. Input and output are then both stated, with 0 for the
  // empty one, while the cache prices are left out when empty.
  const isPriced = PRICES.some((kind) => prices[kind].trim() !== '');
  const cost = {
    input: price('input'),
    output: price('output'),
    ...(prices.cacheRead.trim() !== '' && { cacheRead: price('cacheRead') }),
    ...(prices.cacheWrite.trim() !== '' && { cacheWrite: price('cacheWrite') }),
  };
  // The facts come first, so that the fields of the form would win over them.
  return {
    ...facts,
    id: id.trim(),
    context: tokensOf(context),
    output: tokensOf(output),
    ...(name.trim() !== '' && { name: name.trim() }),
    ...(isPriced && { cost }),
    ...(reasoning !== '' && { reasoning }),
    ...(cacheRetention !== '' && { cacheRetention }),
  };
}

/** A number as people write one, with what they put between its digits. */
export function tokensOf(text: string): number {
  // Points and commas both count as separators between digits, so "128.000" and "128,000" are
  // 128000, and a fraction can't be written here.
  const digits = text.replace(/[\s.,_']/g, '');
  // At most nine digits are taken. Ten or more give 0, as do signs, letters and empty text.
  return /^\d{1,9}$/.test(digits) ? Number(digits) : 0;
}

export type FormPlace = 'address' | 'certificates' | 'headers' | 'key' | 'model' | 'name' | 'save';

/**
 * Categories with one place whatever was asked. Those left out are placed by whether a model's
 * check brought them.
 */
const PLACES: Readonly<Partial<Record<CustomApiFailureCategory, FormPlace>>> = {
  'access-refused': 'key',
  authority: 'certificates',
  certificate: 'address',
  destination: 'address',
  header: 'headers',
  'key-needed': 'key',
  'key-rejected': 'key',
  'key-unsendable': 'key',
  redirected: 'address',
  token: 'key',
  unreachable: 'address',
};

/** Where a connection's failure is told. What a check finds wrong is about its model, unless no other would fare better. */
export function placeCustomApiFailure(category: CustomApiFailureCategory, isOfModel: boolean): FormPlace {
  // "key-rejected" is told at the key even in a model's check. "not-found" is the model's in a
  // check, but the address's otherwise; what remains goes to the save button.
  return PLACES[category] ?? (isOfModel ? 'model' : category === 'not-found' ? 'address' : 'save');
}
