/*
 * Switches the ambient music, tunes it and manages the captain's own styles through three lines
 * that share one request, which writes the whole appearance. Each toRequest lays its own fields
 * over the current appearance, so what the other lines set survives the write. Two lines word the
 * outcome with settled, which compares the appearance before and after instead of trusting what
 * was asked. A style id ties the lines together: ambient-own-style stores or drops a style, and
 * ambient-music selects it once nameOfStyle finds that id.
 */
import { z } from 'zod';
import { type OwnStyle, ownStyleFaults, ownStyleSchema } from '../ambient/ownStyle.ts';
import { fieldNames } from '../common/fieldNames.ts';
import { sameValue } from '../common/sameValue.ts';
import { AMBIENT_STYLES, isAmbientStyle } from '../looks/ambientStyles.ts';
import {
  type Appearance,
  DEFAULT_AMBIENT_STYLE,
  DEFAULT_AMBIENT_VOLUME,
  type SavedOwnAmbientStyle,
} from '../records/appearance.ts';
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
    // An omitted part keeps its current value. The tests are against undefined, so false and a
    // volume of 0 count as given. Turning the music on also clears ambientPaused, since musicOf
    // would otherwise still report it as off; turning it off leaves that flag alone.
    toRequest({ on, style, volume }, current) {
      if (style !== undefined && nameOfStyle(style, current) === undefined) {
        const offered = [
          ...fieldNames(AMBIENT_STYLES),
          ...(current.ambientOwnStyles ?? []).map(({ id }) => id),
        ];
        // The message lists the ids of built-in and own styles, not their names, because an id is
        // what this line accepts.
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
    // Names only the parts that differ. Going from off at volume 40 to on at volume 60 gives
    // "ambient music on, volume 60%". A style whose id has no name in the new appearance is shown
    // by its id.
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
    // The stored field says the opposite of the value: pause true is stored as
    // ambientPlaysWhenAway false.
    toRequest: ({ pause }, current) => [{ ...current, ambientPlaysWhenAway: !pause }],
    // A missing field reads as pausing, because only a stored true lets the music play on.
    readValue: ({ ambientPlaysWhenAway }) => ({ pause: ambientPlaysWhenAway !== true }),
    done: ({ pause }) => `ambient music ${pause ? 'pauses' : 'plays'} while you're away`,
  }),

  'ambient-own-style': actionLine({
    ...sound,
    line: "Adds music of the captain's own, written from their words, or changes (id and style) or removes (remove) one by its id. ambient-music then plays it by that id.",
    fields: ['ambientOwnStyles'],
    value: z.strictObject({
      style: ownStyleSchema.optional().describe('The whole style, also for a change.'),
      id: z.string().optional().describe('Of the style to change.'),
      remove: z.string().optional().describe('The id of the style to remove.'),
    }),
    toRequest({ style, id, remove }, current) {
      const own = current.ambientOwnStyles ?? [];
      // Both ids must name an own style before anything is built, so a mistyped id can't turn into
      // an addition or a removal of nothing.
      for (const wanted of [id, remove]) {
        if (wanted === undefined || own.some((one) => one.id === wanted)) continue;
        const known = own.map((one) => one.id).join(', ') || 'none';
        throw new Error(`The captain has no own ambient style "${wanted}". There are: ${known}.`);
      }
      // Exactly one of style and remove must be given. With both or with neither the two tests are
      // equal, and the request is refused.
      if ((style === undefined) === (remove === undefined)) {
        throw new Error('Give either a style to add or change, or the id of one to remove.');
      }
      // If the removed style is the selected one, the selection goes back to the default in the
      // same write. Otherwise ambientStyle would keep an id that nameOfStyle no longer finds.
      if (style === undefined) {
        const { ambientStyle } = current;
        return [
          {
            ...current,
            ambientOwnStyles: own.filter((one) => one.id !== remove),
            ...(ambientStyle === remove && { ambientStyle: DEFAULT_AMBIENT_STYLE }),
          },
        ];
      }
      const faults = ownStyleFaults(style);
      if (faults.length > 0) throw new Error(`The style can't be played. ${faults.join(' ')}`);
      // A changed style keeps its id even under a new name, so a selection of it stays valid. Only
      // an added style gets an id from idOf.
      const saved = { ...style, id: id ?? idOf(style, own) };
      return [
        {
          ...current,
          ambientOwnStyles:
            id === undefined ? [...own, saved] : own.map((one) => (one.id === id ? saved : one)),
        },
      ];
    },
    readValue: ({ ambientOwnStyles }) => ({ styles: ambientOwnStyles ?? [] }),
    done: () => 'changed your own ambient styles',
    // Styles are matched by id, so a rename counts as a change and not as a removal with an
    // addition. Additions and changes come first in the order of the new list, then removals under
    // their old names.
    settled(from, to) {
      const [was, now] = [from.ambientOwnStyles ?? [], to.ambientOwnStyles ?? []];
      const changes = [
        ...now.flatMap((style) => {
          const before = was.find(({ id }) => id === style.id);
          if (!before) return [`added the ambient style ${style.name}`];
          return sameValue(before, style) ? [] : [`changed the ambient style ${style.name}`];
        }),
        ...was
          .filter(({ id }) => !now.some((style) => style.id === id))
          .map(({ name }) => `removed the ambient style ${name}`),
      ];
      return changes.join(', ') || 'kept your own ambient styles';
    },
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;

/** A new style's id, made of its name. The app's own styles and others of the captain's keep theirs. */
function idOf({ name }: OwnStyle, own: readonly SavedOwnAmbientStyle[]): string {
  // Keeps letters and digits of every script and drops the rest: "Rain & Sea" becomes rain-sea. A
  // name without a letter or digit becomes music.
  const words = name.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? ['music'];
  const isTaken = (id: string) => isAmbientStyle(id) || own.some((style) => style.id === id);
  const id = words.join('-');
  // The first try is the bare id, then the numbers start at 2: with rain-sea taken, rain-sea-2 is
  // tried, then rain-sea-3. The loop ends because only finitely many ids are taken.
  for (let count = 1; ; count++) {
    const free = count === 1 ? id : `${id}-${count}`;
    if (!isTaken(free)) return free;
  }
}

/**
 * The music counts as on only when it is switched on and not paused. A missing style or volume
 * reads as its default, while a stored volume of 0 stays 0.
 */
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

/**
 * Undefined means that the id is neither a built-in style nor one of the captain's own. Built-in
 * styles are looked up first, and idOf never gives a new style one of their ids.
 */
function nameOfStyle(id: string, look: Appearance): string | undefined {
  if (isAmbientStyle(id)) return AMBIENT_STYLES[id];
  return look.ambientOwnStyles?.find((style) => style.id === id)?.name;
}
