/*
 * Defines the actions that choose models, their levels, thinking and speed for the steerwright and
 * the crew, and the one that reads usage again. A value passes its schema and toRequest turns it
 * into the arguments of the channel, while readValue cuts the current record down to what matters
 * for the line. Where a line has trailOf, that holds the request or the result against the record
 * before and gives the facts for done, or undefined where there is nothing to tell. The helpers at
 * the end find models by their provider/id key.
 */
import { z } from 'zod';
import { inLanguage, SOURCE_LANGUAGE } from '../i18n/language.ts';
import { modelOfKey, offeringKey, quotaModelOf, servedModelKey } from '../modelNames.ts';
import { restoredPins } from '../modelPins.ts';
import { crewSpeedSchema, reasoningLevelSchema } from '../records/crewChoices.ts';
import { type ModelSlotsView, slotSchema } from '../records/modelSlotsView.ts';
import { reasoningWord, speedWord } from '../words/crewChoices.ts';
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
    // Null goes out as null and lets the app choose. openrouter/vendor/x becomes the provider
    // openrouter with the id vendor/x.
    toRequest: ({ model }) => [model === null ? null : (modelOfKey(model) ?? null)],
    // Null stays null, and a model becomes a key of the kind that the value takes.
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
    // readValue gives only an id, so the sentence names no account.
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
    readValue: levelsOf,
    // Compares what was asked with the record before, not with the result. A model that is in
    // neither list counts as not taking the level, so turning the level off for it leaves no line.
    // With slots of low alone, turning on high gives facts and turning on low gives undefined.
    trailOf([key, slot, on], result, before) {
      const was = modelOf(key, before)?.slots.includes(slot) === true;
      return was === on ? undefined : { name: modelOf(key, result)?.label ?? key, slot, on };
    },
    targetOf: ({ name, slot }) => `${name} ${slot}`,
    done: ({ name, slot, on }) =>
      `${name} ${on ? 'takes' : 'no longer takes'} ${inSourceLanguage(() => levelName(slot))}`,
  }),

  'crew-slots-reset': actionLine({
    area: 'intelligence',
    tier: 'asked',
    line: "Puts every model back at the levels that it started out in. The models that go first stay the captain's.",
    change: 'amx:models:slots:reset',
    current: 'amx:models:slots:get',
    value: z.strictObject({}),
    toRequest: () => [],
    readValue: levelsOf,
    // Empty facts still mean that something changed. The comparison as text minds the order of
    // models and of levels, and takes in no other field, since levelsOf leaves the rest out.
    trailOf: (_, result, before) =>
      JSON.stringify(levelsOf(result)) === JSON.stringify(levelsOf(before)) ? undefined : {},
    done: () => "reset the crew's models to their starting levels",
  }),

  'crew-reasoning': actionLine({
    area: 'intelligence',
    tier: 'asked',
    line: 'Says how hard a model thinks on tasks of a level (off, low, medium, high or xhigh). Null follows the level.',
    change: 'amx:models:reasoning:set',
    current: 'amx:models:slots:get',
    value: z.strictObject({ key: modelKey, slot: slotSchema, level: reasoningLevelSchema.nullable() }),
    toRequest: ({ key, slot, level }) => [key, slot, level],
    // A model without reasoning stays in the list with undefined levels and choices, while
    // crew-speed drops a model that has no speed.
    readValue: ({ models }) =>
      models.map((one) => ({
        key: offeringKey(one),
        levels: one.reasoning?.levels,
        chosen: one.reasoning?.chosen,
      })),
    // No choice before counts as null, so asking for null there leaves no line and asking for high
    // does.
    trailOf: ([key, slot, level], _, before) =>
      (modelOf(key, before)?.reasoning?.chosen.find((one) => one.slot === slot)?.value ?? null) === level
        ? undefined
        : { key, slot, level },
    targetOf: ({ key, slot }) => `${key} ${slot}`,
    done: ({ key, slot, level }) =>
      `${key} at ${slot}: ${level === null ? 'Use level default' : inSourceLanguage(() => reasoningWord(level))}`,
  }),

  'crew-speed': actionLine({
    area: 'intelligence',
    tier: 'asked',
    line: 'Says how fast a model works on tasks of a level (standard or fast). Fast uses up its allowance sooner.',
    change: 'amx:models:speed:set',
    current: 'amx:models:slots:get',
    value: z.strictObject({ key: modelKey, slot: slotSchema, speed: crewSpeedSchema }),
    toRequest: ({ key, slot, speed }) => [key, slot, speed],
    readValue: ({ models }) =>
      models.flatMap((one) =>
        one.speed ? { key: offeringKey(one), speeds: one.speed.speeds, chosen: one.speed.chosen } : [],
      ),
    // No choice before counts as standard, so only fast is news for such a level.
    trailOf: ([key, slot, speed], _, before) =>
      (modelOf(key, before)?.speed?.chosen.find((one) => one.slot === slot)?.value ?? 'standard') === speed
        ? undefined
        : { key, slot, speed },
    targetOf: ({ key, slot }) => `${key} ${slot}`,
    done: ({ key, slot, speed }) =>
      `crew speed of ${key} at ${slot}: ${inSourceLanguage(() => speedWord(speed))}`,
  }),

  'model-pins': actionLine({
    area: 'intelligence',
    tier: 'asked',
    line: 'Says which models are tried first at their levels: the whole list in "pins", or "restore" for those of an earlier time.',
    change: 'amx:models:pins:set',
    current: 'amx:models:pins:get',
    value: z.strictObject({ pins: z.array(modelKey).optional(), restore: z.literal(true).optional() }),
    // The schema lets both fields be missing, so that is refused here. restore wins where both are
    // given, and pins then go unread.
    toRequest({ pins, restore }, current) {
      if (restore) return [restoredPins(current)];
      if (!pins) throw new Error('Give the whole list in "pins", or "restore".');
      const models = pins.flatMap((key) => modelOfKey(key) ?? []);
      // The saved pins go along unchanged, so a new list leaves in place what a later restore
      // draws on.
      return [{ pins: models.map(quotaModelOf), saved: current.saved }];
    },
    readValue: ({ pins, saved }) => ({ pins: pins.map(servedModelKey), saved: saved.map(servedModelKey) }),
    trailOf(_, result, before) {
      // The keys are joined in order, so the same pins in another order are a change. A change of
      // saved alone is none.
      const [now, was] = [result, before].map(({ pins }) => pins.map(servedModelKey).join(', '));
      return now === was ? undefined : { now };
    },
    targetOf: () => '',
    // An empty list joins to an empty string, which picks the second wording.
    done: ({ now }) => (now ? `models tried first: ${now}` : 'no model is tried first'),
  }),

  'refresh-usage': actionLine({
    area: 'accounts',
    tier: 'asked',
    line: 'Reads the allowances of every account again.',
    change: 'amx:quota:refresh',
    current: 'amx:quota:snapshot',
    value: z.strictObject({}),
    toRequest: () => [],
    // Without a snapshot the time reads as null.
    readValue: (current) => ({ readAt: current?.fetchedAt ?? null }),
    /** A reading changes nothing that Activity would tell. */
    trailOf: () => undefined,
    done: () => 'usage refreshed',
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

/**
 * Looks through models first, so a key that is in both lists gives the entry from there. Gives
 * undefined where neither has it.
 */
function modelOf(key: string, { models, byName }: ModelSlotsView) {
  return [...models, ...byName].find((model) => offeringKey(model) === key);
}

/**
 * Also what crew-slots-reset compares, so a field added here would count as a change there.
 */
function levelsOf({ models }: ModelSlotsView) {
  return models.map((one) => ({ model: offeringKey(one), slots: one.slots }));
}

/**
 * Takes a function because the words have to be looked up while the language is set. A finished
 * string would already be in whatever language held before.
 */
function inSourceLanguage(words: () => string): string {
  return inLanguage(SOURCE_LANGUAGE, words);
}
