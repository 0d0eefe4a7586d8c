import { z } from 'zod';

export const DEVICE_NAME_MAX_CHARS = 64;

/** What breaks a line, turns the text around it or cannot be seen, but for the joiners inside words and emoji. */
const UNSHOWABLE = /[\p{Cc}\p{Zl}\p{Zp}]|(?![\u200c\u200d])\p{Cf}/u;

/** A device's own words for itself, as every list shows them. */
export const deviceNameSchema = z
  .string()
  .trim()
  .min(1)
  .max(DEVICE_NAME_MAX_CHARS)
  .refine((name) => !UNSHOWABLE.test(name));

/** What a paired device may do: show and control the home, run work for it, or both. */
export const deviceKindSchema = z.enum(['view', 'work', 'mac']);
export type DeviceKind = z.infer<typeof deviceKindSchema>;

/** A paired device, as every list shows it. */
export const deviceViewSchema = z.object({
  id: z.string(),
  kind: deviceKindSchema,
  name: z.string(),
  pairedAt: z.int(),
  /** The account that its work runs as. */
  user: z.string().optional(),
  /** It is another account of the home's own computer. */
  onThisMac: z.boolean().optional(),
  /** Where it can be reached by Remote Login. */
  remoteLogin: z.string().optional(),
  /** It has come to run work, and not only to show the home. */
  runsWork: z.boolean().optional(),
  system: z.string().optional(),
  chip: z.string().optional(),
  inReach: z.boolean().optional(),
  /** Its window shows this home now. */
  controlling: z.boolean().optional(),
  seenAt: z.int().optional(),
});
export type DeviceView = Readonly<z.infer<typeof deviceViewSchema>>;

/** What a device keeps after it has joined, in its own data folder. */
export const deviceGrantSchema = z.object({
  deviceId: z.string(),
  kind: deviceKindSchema,
  /** The address that answered. */
  at: z.string(),
  also: z.array(z.string()).optional(),
  /** It is reached through the home's own SSH connection alone. */
  via: z.literal('ssh').optional(),
  /** The pin of the home's key. */
  homeKey: z.string(),
  /** The device's own private key and certificate. */
  key: z.string(),
  cert: z.string(),
});
export type DeviceGrant = Readonly<z.infer<typeof deviceGrantSchema>>;

/** The computers nearby that let somebody sign in over SSH, as far as this one can look. */
export const nearbyMacsSchema = z.object({
  state: z.enum(['off', 'looking', 'not-allowed', 'failed']),
  /** This computer's account, offered as the first part of an address. */
  user: z.string().nullable(),
  macs: z.array(z.object({ name: z.string(), at: z.string() })),
});
export type NearbyMacsView = Readonly<z.infer<typeof nearbyMacsSchema>>;
