/*
 * Maps two settings onto their requests and back: a plain switch, and a choice between two words
 * and a number of tokens, which pointWords puts into a phrase.
 */
import { z } from 'zod';
import { type SummaryPoint, summaryPointSchema } from '../records/summaryPoint.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

export const intelligenceActions = {
  'personal-resources': actionLine({
    area: 'intelligence',
    tier: 'asked',
    line: "Says whether the crew works with the captain's own global instructions and skills.",
    change: 'amx:settings:personal-resources:set',
    current: 'amx:settings:personal-resources:get',
    value: z.strictObject({ enabled: z.boolean() }),
    toRequest: ({ enabled }) => [enabled],
    // The setting is a bare boolean, wrapped here to match the shape of the input.
    readValue: (enabled) => ({ enabled }),
    done: ({ enabled }) => `global instructions and skills ${enabled ? 'on' : 'off'}`,
  }),

  'summary-point': actionLine({
    area: 'intelligence',
    tier: 'asked',
    line: 'Sets when a long conversation is summarized: "automatic", at each "model"\'s own limit, or past a number of tokens.',
    change: 'amx:settings:summary-point:set',
    current: 'amx:settings:summary-point:get',
    value: z.strictObject({ point: summaryPointSchema }),
    toRequest: ({ point }) => [point],
    readValue: ({ point }) => ({ point }),
    targetOf: () => '',
    done: ({ point }) => `long conversations summarized ${pointWords(point)}`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

function pointWords(point: SummaryPoint): string {
  if (point === 'automatic') return 'automatically';
  // With "automatic" handled above and "model" here, only a number is left: 200000 reads "past
  // 200,000 tokens". The fixed locale keeps that comma on every computer.
  return point === 'model' ? "at each model's limit" : `past ${point.toLocaleString('en-US')} tokens`;
}
