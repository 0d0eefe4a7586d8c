/*
 * Turns the records of devices and of a viewing window into translated words, given back as
 * separate parts or as a text with a tone, so that layout stays with the caller. The functions
 * keep no state and take the current time as an argument, so a caller has to call again for the
 * words to age. One shared day count decides between words such as today, a clock time and a date.
 */
import { formatDate, formatTime } from '../../../../shared/i18n/formats.ts';
import {
  settingsDevicesAComputer,
  settingsDevicesAPhone,
  settingsDevicesAppleSilicon,
  settingsDevicesAway,
  settingsDevicesAwaySince,
  settingsDevicesCatchingUp,
  settingsDevicesControlling,
  settingsDevicesControllingNow,
  settingsDevicesIntel,
  settingsDevicesIntelOrAmd,
  settingsDevicesJoined,
  settingsDevicesJoinedToday,
  settingsDevicesJoinedYesterday,
  settingsDevicesLive,
  settingsDevicesOutOfReach,
  settingsDevicesReadOnly,
  settingsDevicesSeenNow,
  settingsDevicesSeenSinceWhen,
} from '../../../../shared/i18n/messages.ts';
import type { DeviceView } from '../../../../shared/records/device.ts';
import type { ThisMac } from '../../../../shared/records/thisMac.ts';
import { daysSince } from '../../common/daysSince.ts';

type ViewPlace = Extract<ThisMac, { readonly role: 'view' }>;

const CLOCK = { hour: '2-digit', minute: '2-digit' } as const;

/** What a device is, and since when it belongs to the home, in parts that each stay on one line. */
export function deviceIdentity(
  { system, chip, pairedAt }: Pick<DeviceView, 'chip' | 'pairedAt' | 'system'>,
  now: number,
): readonly string[] {
  const isPhone = system === 'ios';
  // A phone's chip is left out even when it is known: ios with arm64 gives two parts, not three.
  const processor = isPhone ? undefined : chipWords(system, chip);
  return [
    isPhone ? settingsDevicesAPhone() : settingsDevicesAComputer(),
    ...(processor === undefined ? [] : [processor]),
    settingsDevicesJoined({ when: joinedWhen(pairedAt, now) }),
  ];
}

function chipWords(system: string | undefined, chip: string | undefined): string | undefined {
  // Intel stands alone for macos; x64 on another or an unknown system gets the wider words. arm64
  // has words on macos alone, so linux with arm64 yields undefined and the part drops out.
  if (chip === 'x64') return system === 'macos' ? settingsDevicesIntel() : settingsDevicesIntelOrAmd();
  return system === 'macos' && chip === 'arm64' ? settingsDevicesAppleSilicon() : undefined;
}

export function joinedWhen(at: number, now: number): string {
  const time = formatTime(at, CLOCK);
  const days = daysSince(at, now);
  // Whatever daysSince gives besides 0 and 1 falls through to a date without a time.
  if (days === 0) return settingsDevicesJoinedToday({ time });
  if (days === 1) return settingsDevicesJoinedYesterday({ time });
  return formatDate(at, { dateStyle: 'medium' });
}

/** What it does for the home now; nothing for one that does nothing. */
export function deviceSummary({ controlling }: Pick<DeviceView, 'controlling'>): string | undefined {
  return controlling ? settingsDevicesControllingNow() : undefined;
}

export interface DeviceStatus {
  readonly text: string;
  /**
   * ok is in reach now, quiet was seen at a known time, warn has no known time.
   */
  readonly tone: 'ok' | 'quiet' | 'warn';
}

export function deviceStatus(
  { inReach, seenAt }: Pick<DeviceView, 'inReach' | 'seenAt'>,
  now: number,
): DeviceStatus {
  // Being in reach wins over seenAt, so an old sighting isn't told of a device that answers now.
  if (inReach) return { text: settingsDevicesSeenNow(), tone: 'ok' };
  if (seenAt === undefined) return { text: settingsDevicesOutOfReach(), tone: 'warn' };
  return { text: settingsDevicesSeenSinceWhen({ when: sinceWhen(seenAt, now) }), tone: 'quiet' };
}

function sinceWhen(at: number, now: number): string {
  return daysSince(at, now) === 0 ? formatTime(at) : formatDate(at, { dateStyle: 'medium' });
}

/** What a window that shows another computer's steerwright does there now. */
export function viewParts(
  { name, contact, heardAt, readOnly, replaying, caughtUp = 0 }: ViewPlace,
  readThrough: number,
  now: number,
): readonly string[] {
  // Every contact state but in-reach reads as away, so read only and catching up go unmentioned
  // then. With heardAt null the since part is left out.
  if (contact !== 'in-reach') {
    const since = heardAt === null ? [] : [settingsDevicesAwaySince({ time: sinceWhen(heardAt, now) })];
    return [settingsDevicesAway({ computer: name }), ...since];
  }
  // With caughtUp at 2, a readThrough of 1 is behind and 2 is not. A missing caughtUp counts as 0.
  const isBehind = replaying || caughtUp > readThrough;
  // Holds the message function uncalled, because read only takes precedence over both states
  // below.
  const state = isBehind ? settingsDevicesCatchingUp : settingsDevicesLive;
  return [
    settingsDevicesControlling({ computer: name }),
    readOnly === null ? state() : settingsDevicesReadOnly(),
  ];
}

/** The minutes and seconds that a link is still good for. */
export function linkTimeLeft(expiresAt: number, now: number): string {
  // Rounds up, so 0:00 appears only when the time is really over: 1 ms left still shows 0:01. A
  // link past its end is held at 0 instead of going negative.
  const seconds = Math.max(0, Math.ceil((expiresAt - now) / 1_000));
  // Minutes don't roll over into hours: 3,600 seconds gives 60:00.
  return `${Math.floor(seconds / 60)}:${String(seconds % 60).padStart(2, '0')}`;
}
