import { z } from 'zod';
import { fieldNames } from '../common/fieldNames.ts';
import { AMBIENT_STYLES, isAmbientStyle } from '../looks/ambientStyles.ts';
import { type Appearance, DEFAULT_AMBIENT_STYLE, DEFAULT_AMBIENT_VOLUME } from '../records/appearance.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

const sound = {
  area: 'sound',
  tier: 'asked',
  change: 'amx:settings:appearance:set',
  current: 'amx:settings:appearance:get',
} as const;

export const ambientMusicActions = {
  'ambient-music': actionLine({
    ...sound,
    line: 'Turns the ambient music on or off, and picks its style and its volume in percent.',
    fields: ['ambientMusic', 'ambientPaused', 'ambientStyle', 'ambientVolume'],
    value: z.strictObject({
      on: z.boolean().optional(),
      style: z.string().optional(),
      volume: z.int().min(0).max(100).optional(),
    }),
    toRequest({ on, style, volume }, current) {
      if (style !== undefined && nameOfStyle(style, current) === undefined) {
        const offered = [
          ...fieldNames(AMBIENT_STYLES),
          ...(current.ambientOwnStyles ?? []).map(({ id }) => id),
        ];
        throw new Error(`No ambient style "${style}". Choose one of: ${offered.join(', ')}.`);
      }
      return [
        {
          ...current,
          ...(on !== undefined && { ambientMusic: on }),
          ...(on === true && { ambientPaused: false }),
          ...(style !== undefined && { ambientStyle: style }),
          ...(volume !== undefined && { ambientVolume: volume }),
        },
      ];
    },
    readValue: musicOf,
    done: musicWords,
    settled(from, to) {
      const [was, now] = [musicOf(from), musicOf(to)];
      const changes = [
        ...(was.on === now.on ? [] : [now.on ? 'on' : 'off']),
        ...(was.style === now.style ? [] : [nameOfStyle(now.style, to) ?? now.style]),
        ...(was.volume === now.volume ? [] : [`volume ${now.volume}%`]),
      ];
      return `ambient music ${changes.length === 0 ? 'kept' : changes.join(', ')}`;
    },
  }),

  'ambient-away': actionLine({
    ...sound,
    line: 'Says whether the ambient music pauses while the captain is away.',
    fields: ['ambientPlaysWhenAway'],
    value: z.strictObject({ pause: z.boolean() }),
    toRequest: ({ pause }, current) => [{ ...current, ambientPlaysWhenAway: !pause }],
    readValue: ({ ambientPlaysWhenAway }) => ({ pause: ambientPlaysWhenAway !== true }),
    done: ({ pause }) => `ambient music ${pause ? 'pauses' : 'plays'} while you're away`,
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

function musicOf(look: Appearance) {
  return {
    on: look.ambientMusic === true && look.ambientPaused !== true,
    style: look.ambientStyle ?? DEFAULT_AMBIENT_STYLE,
    volume: look.ambientVolume ?? DEFAULT_AMBIENT_VOLUME,
  };
}

function musicWords({ on }: { readonly on?: boolean | undefined }): string {
  return `ambient music ${on === true ? 'on' : 'off'}`;
}

function nameOfStyle(id: string, look: Appearance): string | undefined {
  if (isAmbientStyle(id)) return AMBIENT_STYLES[id];
  return look.ambientOwnStyles?.find((style) => style.id === id)?.name;
}
