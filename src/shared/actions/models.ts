import { z } from 'zod';
import { inLanguage, SOURCE_LANGUAGE } from '../i18n/language.ts';
import { modelOfKey, offeringKey } from '../modelNames.ts';
import { type ModelSlotsView, slotSchema } from '../records/modelSlotsView.ts';
import { levelName } from '../words/levelWords.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

const seat = { area: 'intelligence', tier: 'asked', current: 'amx:settings:steerwright-seat:get' } as const;

/** A model by its provider, a slash and its own id. */
const modelKey = z.string().regex(/^[^/]+\/./, 'A model is named by its provider, a slash and its id.');

export const modelActions = {
  'steerwright-model': actionLine({
    ...seat,
    line: 'Chooses the model that the steerwright thinks with, as provider/model. Null lets the app choose.',
    change: 'amx:settings:steerwright-model:set',
    value: z.strictObject({ model: modelKey.nullable() }),
    toRequest: ({ model }) => [model === null ? null : (modelOfKey(model) ?? null)],
    readValue: ({ model }) => ({ model: model && offeringKey(model) }),
    done: ({ model }) => `the steerwright's model ${model ?? 'chosen by the app'}`,
  }),

  'steerwright-account': actionLine({
    ...seat,
    line: 'Chooses the account that the steerwright runs on, by its id.',
    change: 'amx:settings:steerwright-account:set',
    value: z.strictObject({ account: z.string().min(1) }),
    toRequest: ({ account }) => [account],
    readValue: ({ accountId }) => ({ account: accountId }),
    targetOf: () => '',
    done: () => 'the steerwright moved to another account',
  }),

  'crew-slots': actionLine({
    area: 'intelligence',
    tier: 'asked',
    line: 'Lets a model take tasks of a level (low, medium, high or premium), or stops that.',
    change: 'amx:models:slots:set',
    current: 'amx:models:slots:get',
    value: z.strictObject({ model: modelKey, slot: slotSchema, on: z.boolean() }),
    toRequest: ({ model, slot, on }) => [model, slot, on],
    readValue: ({ models }) => models.map((one) => ({ model: offeringKey(one), slots: one.slots })),
    trailOf([key, slot, on], result, before) {
      const was = modelOf(key, before)?.slots.includes(slot) === true;
      return was === on ? undefined : { name: modelOf(key, result)?.label ?? key, slot, on };
    },
    targetOf: ({ name, slot }) => `${name} ${slot}`,
    done: ({ name, slot, on }) =>
      `${name} ${on ? 'takes' : 'no longer takes'} ${inLanguage(SOURCE_LANGUAGE, () => levelName(slot))}`,
  }),

  'refresh-usage': actionLine({
    area: 'accounts',
    tier: 'asked',
    line: 'Reads the allowances of every account again.',
    change: 'amx:quota:refresh',
    current: 'amx:quota:snapshot',
    value: z.strictObject({}),
    toRequest: () => [],
    readValue: (current) => ({ readAt: current?.fetchedAt ?? null }),
    /** A reading changes nothing that Activity would tell. */
    trailOf: () => undefined,
    done: () => 'usage refreshed',
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

function modelOf(key: string, { models, byName }: ModelSlotsView) {
  return [...models, ...byName].find((model) => offeringKey(model) === key);
}
