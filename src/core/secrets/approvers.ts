/*
 * Lets a paired device's own key approve uses from afar. To enroll, a device is switched on,
 * offers its key, and the person confirms the card that this raises; only then is the key saved
 * with the authority. To approve, the device fetches the waiting uses, each with a nonce, and
 * sends back a signature that is checked against the use as it stands here. Switches, offers and
 * nonces live in memory and end with the process, while approvers are read from the authority on
 * each call.
 */
import { createHash, createPublicKey, randomBytes, verify } from 'node:crypto';
import type { z } from 'zod';
import { escapeCardText } from '../../shared/cards/text.ts';
import { canonicalJson } from '../../shared/common/canonicalJson.ts';
import { type Said, said, saidMark } from '../../shared/i18n/said.ts';
import type {
  PendingSecretUse,
  SecretApprover,
  secretApprovalsSchema,
  secretEnrollmentAnswerSchema,
  secretEnrollmentSchema,
} from '../../shared/records/secretsView.ts';
import type { UseReceipt } from '../../shared/records/secretUse.ts';
import type { CardStays, ClickOutcome } from '../cards/cardClick.ts';
import type { HostCard } from '../cards/hostCard.ts';
import type { HostCards } from '../cards/hostCards.ts';
import { whilePersonAnswers } from '../dispatcher/settingsTurn.ts';
import type { Approver, Decided } from './authority.ts';
import { commandLine } from './commandLine.ts';
import type { OpenedSecrets, SecretsOwner } from './secretsOwner.ts';
import { labelOf, SECRET_USE_CARD } from './useCard.ts';

/** How the ids of these cards begin; the rest is the device's id. */
export const ENROLL_CARD = 'card-secrets-device-';
/**
 * I, O, 0 and 1 are left out because they are easily misread. That leaves 32 signs, which divide
 * 256 evenly, so each is equally likely for a random byte.
 */
const CODE_LETTERS = 'ABCDEFGHJKLMNPQRSTUVWXYZ23456789';

export type Enrollment = Readonly<z.infer<typeof secretEnrollmentSchema>>;

export interface SecretApproversHost {
  readonly owner: SecretsOwner;
  readonly hostCards: Pick<HostCards, 'raiseHostCard' | 'withdrawHostCard'>;
  /** The paired devices, of which there may be none. */
  readonly pairedDevices: () => readonly { readonly id: string; readonly name: string }[];
  /**
   * Compared with a use's `expires`, so both must count in the same unit from the same start.
   */
  readonly now: () => number;
}

/** The devices whose own keys approve uses, and the way by which one becomes such a device. */
export class SecretApprovers {
  readonly #host: SecretApproversHost;
  /** The paired devices that the captain let offer a key. */
  readonly #switchedOn = new Set<string>();
  /**
   * By paired device, one offer each. A newer offer takes the older one's place, and `#keep`
   * notices that by comparing the objects.
   */
  readonly #offers = new Map<string, Enrollment>();
  /**
   * By device and request, joined with a space. An entry lasts until a signed yes uses it up.
   */
  readonly #nonces = new Map<string, string>();

  constructor(host: SecretApproversHost) {
    this.#host = host;
  }

  enrolled(): readonly SecretApprover[] {
    return this.#approvers().map(viewOf);
  }

  switchedOn(): readonly { readonly paired: string; readonly label: string }[] {
    return this.#host
      .pairedDevices()
      .filter(({ id }) => this.#switchedOn.has(id))
      .map(({ id, name }) => ({ paired: id, label: name }));
  }

  switchOn(paired: string): void {
    if (this.#host.pairedDevices().some(({ id }) => id === paired)) this.#switchedOn.add(paired);
  }

  switchOff(paired: string): void {
    this.#switchedOn.delete(paired);
    // The card goes only if there was an offer. Removing the offer also stops a `#keep` that still
    // waits for the person.
    if (this.#offers.delete(paired))
      this.#host.hostCards.withdrawHostCard(ENROLL_CARD + paired, 'switched off');
  }

  /** A device offers its key. Only one that the captain switched on, and that asks by itself, raises a card. */
  async enroll(
    offer: Enrollment,
    from: string | undefined,
  ): Promise<z.infer<typeof secretEnrollmentAnswerSchema>> {
    const opened = await this.#host.owner.ready();
    if (typeof opened === 'string') return { availability: opened, offered: false };
    const device = this.#approvers().find((one) => one.device === offer.device);
    // An enrolled device learns how it stands even when its new offer is turned down below.
    const known = { availability: 'available', ...(device && { device: viewOf(device) }) } as const;
    if (!isApprovalKey(offer.key)) return { availability: 'available', offered: false };
    // The sender must be the device named in the offer, so one device can't offer a key in
    // another's name.
    if (from === undefined || from !== offer.device || !this.#switchedOn.has(from))
      return { ...known, offered: false };
    // Must come before `cardOf`, which builds the card from the stored offer.
    this.#offers.set(from, offer);
    const card = this.cardOf(from);
    if (card) this.#host.hostCards.raiseHostCard(card);
    return { ...known, offered: true };
  }

  cardOf(device: string): HostCard | undefined {
    const offer = this.#offers.get(device);
    if (!offer) return;
    const isKnown = this.#approvers().some((one) => one.device === device);
    return {
      id: ENROLL_CARD + device,
      title: said('secretsEnrollTitle', { device: offer.label }),
      meta: escapeCardText(offer.label),
      body: [
        saidMark(said('secretsEnrollWords', { device: offer.label, code: approvalCode(offer.key) }), 'p'),
        isKnown ? saidMark(said('secretsEnrollReplaces'), 'p') : '',
      ].join(''),
      actions: [
        {
          id: 'confirm',
          label: said('secretsEnrollConfirm'),
          default: true,
          press: () => ({
            // This press is tied to the offer that the card showed. If it couldn't be kept, the
            // card stays for another try.
            first: async (): Promise<ClickOutcome | CardStays> =>
              (await this.#keep(device, offer)) ? {} : { stays: true },
          }),
        },
        {
          id: 'decline',
          label: said('secretsDontAllow'),
          declines: true,
          // A no also takes back the switch, so the device can't raise another card until it is
          // switched on again.
          press: () => ({ afterwards: () => this.switchOff(device) }),
        },
      ],
    };
  }

  async stop(device: string): Promise<Said> {
    const found = this.#approvers().find((one) => one.device === device);
    const opened = this.#host.owner.current;
    if (!found || !opened) return said('secretsWordsUnchanged');
    const { authority } = opened.secrets;
    const reason = `Stop Secrets approvals from ${found.label}.`;
    const isConfirmed = await whilePersonAnswers(() => opened.secrets.confirmed('approver', reason));
    // Runs on the decisions as they stand when saving, so what else changed while the person
    // answered is kept.
    const without = ({ approvers }: Decided) => ({
      approvers: approvers.filter((one) => one.device !== device),
    });
    // Without a confirmation nothing is saved. Every answer but 'saved' is told as not stopped.
    const isSaved = isConfirmed && (await authority.save(without)) === 'saved';
    return said(isSaved ? 'secretsWordsStopped' : 'secretsWordsNotStopped', { device: found.label });
  }

  /** The uses that wait, as that device may approve them. */
  async approvals(device: string): Promise<z.infer<typeof secretApprovalsSchema>> {
    const opened = await this.#host.owner.ready();
    if (typeof opened === 'string') return { waiting: [] };
    const { requests, secrets } = opened;
    const found = this.#approvers().find((one) => one.device === device);
    // A phone may ask long after the use did, and signs what it is shown.
    if (found) for (const request of requests.waiting()) await this.#renewLate(requests, request);
    // The list is read again, since uses may have been decided while the late ones were renewed.
    const waiting = requests.waiting().flatMap((request): PendingSecretUse | readonly [] => {
      const [facts, pending] = [secrets.describe(request), requests.pending(request)];
      // A use that can no longer be described or is no longer pending is left out.
      if (!facts || !pending) return [];
      const { run, request: sent } = facts;
      const task = requests.intentOf(request)?.task;
      // `pending` is passed on whole because `approvalWords` puts the same fields into what is
      // signed. Only an enrolled device gets a nonce; another sees the uses but can't sign for
      // them.
      return {
        ...{ request, ...pending, card: SECRET_USE_CARD + request, reason: facts.reason },
        ...(found && { nonce: this.#nonceFor(device, request) }),
        recipient: run ? commandLine(run.argv, run.cwd) : (sent?.destination ?? ''),
        ...(task !== undefined && { task }),
        secrets: facts.secrets.map(({ entry }) => ({
          ref: entry.ref,
          label: entry.label,
          version: entry.version,
          ...(entry.environment !== undefined && { environment: entry.environment }),
          name: labelOf(entry),
        })),
        facts: run
          ? [{ label: 'In folder', value: run.cwd }]
          : [{ label: 'Request', value: sent?.operation ?? '' }],
      };
    });
    return { ...(found && { device: viewOf(found) }), waiting: [...waiting] };
  }

  /** A device's own decision: a no counts as it is, a yes only with its key's signature over exactly this use. */
  async decideRemotely(
    device: string,
    request: string,
    decision: { readonly kind: 'deny' } | { readonly kind: 'allow'; readonly signature: string },
  ): Promise<UseReceipt | undefined> {
    const opened = this.#host.owner.current;
    const approver = this.#approvers().find((one) => one.device === device);
    if (!opened || !approver) return;
    const { requests, secrets } = opened;
    if (decision.kind === 'deny') return requests.deny(request);
    const pending = requests.pending(request);
    const nonce = this.#nonces.get(`${device} ${request}`);
    // No nonce means that the device hasn't fetched this use, or has already answered its
    // challenge. A second yes with the same signature therefore changes nothing and just gets the
    // status.
    if (!pending || nonce === undefined) return requests.status(request);
    // Each challenge is answered once.
    this.#nonces.delete(`${device} ${request}`);
    // Taken now, the late answer would end the use. The device is shown it anew.
    if (await this.#renewLate(requests, request)) return requests.status(request);
    // Built from what is pending here, not from what the device sent, so a signature over another
    // digest or expiry fails.
    const words = approvalWords({ request, ...pending, nonce });
    // A wrong signature leaves the use undecided, but its nonce is spent: the device must call
    // `approvals` again for a new one.
    if (!isSigned(approver.publicKey, words, decision.signature)) return requests.status(request);
    return requests.approve(request, secrets.remoteProof({ request, ...pending }));
  }

  async #keep(device: string, offer: Enrollment): Promise<boolean> {
    const opened = this.#host.owner.current;
    if (!opened) return false;
    const { authority } = opened.secrets;
    const isConfirmed = await opened.secrets.confirmed(
      'approver',
      `Let ${offer.label} approve Secrets uses.`,
    );
    // It may have been switched off, or have offered another key, while the person was asked.
    if (!isConfirmed || this.#offers.get(device) !== offer) return false;
    const enrolled = ({ approvers }: Decided) => {
      const before = approvers.find((one) => one.device === device);
      // The generation counts enrollments: a first one gives 0 + 1 = 1, and a new key for the same
      // device then gives 2.
      const next: Approver = {
        ...{ device, label: offer.label, publicKey: offer.key, paired: device },
        generation: (before?.generation ?? 0) + 1,
      };
      // The old entry is taken out first, so a device has one key at a time.
      return { approvers: [...approvers.filter((one) => one.device !== device), next] };
    };
    // The offer and the switch are cleared only after saving, so a failed save can be tried again
    // from the same card.
    if ((await authority.save(enrolled)) !== 'saved') return false;
    this.#offers.delete(device);
    // The switch is good for one enrollment. Another key needs it to be switched on anew.
    this.#switchedOn.delete(device);
    return true;
  }

  async #renewLate(requests: OpenedSecrets['requests'], request: string): Promise<boolean> {
    // A use expires at its very moment: with `expires` 1000 it is late at 1000, but not at 999.
    // One that isn't pending counts as 0, and so as late.
    const isLate = (requests.pending(request)?.expires ?? 0) <= this.#host.now();
    if (isLate) await requests.renew(request);
    return isLate;
  }

  #nonceFor(device: string, request: string): string {
    const key = `${device} ${request}`;
    // The same nonce is given until it is answered, so a device that fetches the list twice
    // doesn't spoil a signature it is just making.
    const nonce = this.#nonces.get(key) ?? randomBytes(24).toString('base64url');
    this.#nonces.set(key, nonce);
    return nonce;
  }

  #approvers(): readonly Approver[] {
    // While the secrets aren't open there are no approvers, so no device can decide anything.
    return this.#host.owner.current?.secrets.authority.decided.approvers ?? [];
  }
}

/** What a device signs to allow one use. */
export function approvalWords(use: {
  readonly request: string;
  readonly digest: string;
  readonly expires: number;
  readonly nonce: string;
}): string {
  // The signature covers the bytes of this text, so a device must arrive at exactly the same one,
  // fixed first field included.
  return canonicalJson({ allow: 'ambrovex-secrets/1', ...use });
}

/** A short code that both sides work out from the key, for the person to compare. */
export function approvalCode(key: string): string {
  const digest = createHash('sha256').update(Buffer.from(key, 'base64')).digest();
  // Each of the first eight bytes of the digest gives one letter: 33 leaves 1 and so B, and 255
  // leaves 31 and so 9.
  const letters = [...digest.subarray(0, 8)].map((byte) => CODE_LETTERS.charAt(byte % CODE_LETTERS.length));
  return `${letters.slice(0, 4).join('')}-${letters.slice(4).join('')}`;
}

function isApprovalKey(key: string): boolean {
  try {
    const bytes = Buffer.from(key, 'base64');
    const read = createPublicKey({ key: bytes, format: 'der', type: 'spki' });
    // Decoding base64 skips stray signs, so encoding again proves that the key is spelled in the
    // one plain way. Only keys on the P-256 curve are taken; what isn't a key at all throws and
    // ends as false.
    return bytes.toString('base64') === key && read.asymmetricKeyDetails?.namedCurve === 'prime256v1';
  } catch {
    return false;
  }
}

function isSigned(key: string, words: string, signature: string): boolean {
  try {
    const publicKey = createPublicKey({ key: Buffer.from(key, 'base64'), format: 'der', type: 'spki' });
    // Node expects an ECDSA signature in DER form here by default, not as the bare pair of
    // numbers.
    return verify('sha256', Buffer.from(words), publicKey, Buffer.from(signature, 'base64'));
  } catch {
    return false;
  }
}

/**
 * Shows the comparison code in place of the public key itself.
 */
function viewOf({ device, label, generation, publicKey, paired }: Approver): SecretApprover {
  return {
    ...{ device, label, generation, code: approvalCode(publicKey) },
    ...(paired !== undefined && { paired }),
  };
}
