/*
 * Offers to let a computer join or to take one off the list, as cards that the captain clicks.
 * Both lines have the hands tier, so actionRefusal turns the steerwright away even when it was
 * asked, and because an offer exists it points to the card. The card's arrival says which section
 * to open and what to do there.
 */
import { z } from 'zod';
import {
  devicesOfferInvite,
  devicesOfferInviteLater,
  devicesOfferInviteLine,
  devicesOfferInviteMake,
  devicesOfferRemoveOnlyYou,
  devicesOfferRemoveYes,
  settingsDevicesKeepIt,
  settingsDevicesRemoveAsk,
  settingsDevicesRemoveLine,
} from '../i18n/messages.ts';
import { deviceLabel } from '../words/deviceWords.ts';
import { type ActionLine, actionLine } from './actionLine.ts';

export const deviceActions = {
  'device-invite': actionLine({
    area: 'devices',
    tier: 'hands',
    line: 'Offers the captain a link with which another computer joins. Only their own click makes it.',
    change: 'amx:devices:invite',
    channels: ['amx:devices:stop-invite'],
    current: 'amx:devices:list',
    value: z.strictObject({}),
    // Only the number of devices is told here; device-remove reads the list itself.
    readValue: (devices) => devices.length,
    /** A link that nobody uses is gone in ten minutes. Whoever joins with it has a line of their own. */
    trailOf: () => undefined,
    done: () => 'a link for another computer',
    // The card depends on neither the value nor the list, and its cardId is fixed, so each offer
    // of a link carries the same id.
    offer: () => ({
      cardId: 'app-device-invite',
      title: devicesOfferInvite(),
      paragraphs: [devicesOfferInviteLine()],
      label: devicesOfferInviteMake(),
      decline: devicesOfferInviteLater(),
      arrival: { section: 'devices', make: 'link' },
    }),
  }),

  'device-remove': actionLine({
    area: 'devices',
    tier: 'hands',
    line: 'Offers to take a computer off the list, so that it is cut off at once. Only the captain’s own click does it.',
    change: 'amx:devices:remove',
    current: 'amx:devices:list',
    value: z.strictObject({ deviceId: z.string().min(1).describe('As app_state lists it.') }),
    toRequest: ({ deviceId }) => [deviceId],
    // The id is given out as deviceId, the same name under which this line's value takes it back.
    readValue: (devices) =>
      devices.map(({ id, name, kind, inReach }) => ({ deviceId: id, name, kind, inReach })),
    // The name goes into the trail because done words the removal from the trail alone.
    trailOf: (_args, device) => ({ name: deviceLabel(device) }),
    done: ({ name }) => `removed ${name} from the devices`,
    // Looks the device up first, so no card is made for an id that isn't on the list. The device's
    // id is part of the cardId, which keeps the offers for two computers apart, and the arrival
    // carries it so that the click concerns this same device.
    offer: ({ deviceId }, devices) => {
      const device = devices.find(({ id }) => id === deviceId);
      if (!device) throw new Error('No device with that id is on the list. Look with app_state.');
      const label = deviceLabel(device);
      return {
        cardId: `app-device-remove-${device.id}`,
        title: settingsDevicesRemoveAsk({ device: label }),
        paragraphs: [settingsDevicesRemoveLine(), devicesOfferRemoveOnlyYou()],
        label: devicesOfferRemoveYes({ device: label }),
        danger: true,
        decline: settingsDevicesKeepIt(),
        arrival: { section: 'devices', remove: device.id },
      };
    },
  }),
} as const satisfies Readonly<Record<string, ActionLine>>;
