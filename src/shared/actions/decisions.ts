/*
 * Chooses who answers the app's small questions and turns single uses of the decision model off.
 * toRequest builds the request, and trailOf then compares the state after with the state before
 * and yields nothing when the change moved nothing. What trailOf yields is worded by done, with
 * answererWords and named making a readable name of the chosen model.
 */
import { z } from 'zod';
import { modelOfKey } from '../modelNames.ts';
import { providerOf } from '../providers.ts';
import { type Answerer, answererSchema, decisionAnswererFor, egressOf } from '../records/decisions.ts';
import { consentedVersion } from '../words/decisionUses.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

const DECISIONS = { area: 'intelligence', tier: 'asked', current: 'amx:decisions:get' } as const;

export const decisionActions = {
  'decision-model': actionLine({
    ...DECISIONS,
    line: "Chooses who answers the app's small questions: a model of the captain's own (kind adapted, its offering as provider/model, or auto), or a decision model.",
    change: 'amx:decisions:set',
    value: z.strictObject({ answerer: answererSchema }),
    toRequest: ({ answerer }, { settings }) => [{ ...settings, answerer }],
    // The waits note appears only when the answerer has an egress and the consented version is 0,
    // so a reader learns that the choice isn't in force yet. The models to choose from are listed
    // as complete answerers, native ones first, in the form that this line's value takes.
    readValue: ({ settings, natives, offerings }) => ({
      answerer: settings.answerer,
      ...(egressOf(settings.answerer) !== undefined &&
        consentedVersion(settings) === 0 && {
          waits:
            'until the captain allows it in Settings, under Intelligence. Their own models answer so far.',
        }),
      decisionModels: [
        ...natives.map(({ id }): Answerer => ({ kind: 'native', id })),
        ...offerings.flatMap(({ provider, models }) =>
          models.map(({ id }) => decisionAnswererFor(provider, id)),
        ),
      ],
    }),
    // Compares the answerers as JSON text, so choosing the one already set leaves no trail.
    trailOf: ([{ answerer }], _, { settings }) =>
      JSON.stringify(answerer) === JSON.stringify(settings.answerer) ? undefined : { answerer },
    targetOf: () => '',
    done: ({ answerer }) => `decision model ${answererWords(answerer)}`,
  }),

  'decision-use': actionLine({
    ...DECISIONS,
    line: 'Turns off a use of the decision model, by its id. Turning one on stays with the captain.',
    change: 'amx:decisions:use',
    value: z.strictObject({ id: z.string(), on: z.boolean() }),
    toRequest: (change) => [change],
    readValue: ({ uses }) => uses.map(({ id, name, on }) => ({ id, name, on })),
    // The asked tier alone would let the steerwright turn a use on once the captain asked, so this
    // looks at the request itself. Only a change with on set to false passes; true or a malformed
    // change gets the refusal.
    refuses([change]) {
      const off = z.strictObject({ id: z.string(), on: z.literal(false) });
      return off.safeParse(change).success
        ? undefined
        : 'Turning a decision model use on stays with the captain in Settings.';
    },
    // The use is found by id in both states. One that is gone afterwards, or whose switch stands
    // as before, leaves no trail.
    trailOf([{ id }], after, before) {
      const [now, was] = [after, before].map(({ uses }) => uses.find((use) => use.id === id));
      return now && now.on !== was?.on ? { use: now.name, on: now.on } : undefined;
    },
    targetOf: ({ use }) => use,
    done: ({ use, on }) => `“${use}” ${on ? 'on' : 'off'}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

function answererWords(answerer: Answerer): string {
  switch (answerer.kind) {
    case 'adapted':
      // "auto" is no model key, so it is worded before named would try to split it.
      return answerer.offering === 'auto' ? 'chosen by the app' : named(answerer.offering);
    case 'native':
      return answerer.id;
    case 'openrouter':
      return `OpenRouter · ${answerer.model}`;
    case 'provider':
      return named(`${answerer.provider}/${answerer.model}`);
  }
}

/**
 * A key that modelOfKey can't split is shown whole as the id, and a provider without a known name
 * is shown by its own id.
 */
function named(key: string): string {
  const { provider = '', id = key } = modelOfKey(key) ?? {};
  return `${providerOf(provider)?.name ?? provider} · ${id}`;
}
