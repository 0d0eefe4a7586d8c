import { randomUUID } from 'node:crypto';
import type { AuthEvent, AuthInteraction, AuthPrompt } from '@earendil-works/pi-ai';
import {
  signInAskCode,
  signInAskGitHub,
  signInAskKey,
  signInNoKey,
  signInOpenPage,
  signInTypeCode,
} from '../../shared/i18n/messages.ts';
import { providerOf } from '../../shared/providers.ts';
import type { AuthPromptView } from '../../shared/records/account.ts';
import type { AuthInteractionBridge } from './signIns.ts';

export interface AuthInteractionOptions {
  readonly providerId: string;
  readonly accountId: string;
  readonly bridge: AuthInteractionBridge;
  /** The sign-in cannot go on: it fails with this error at once. */
  readonly onFatal: (error: Error) => void;
  /** Answers what the app knows by itself, so that the person isn't asked. */
  readonly answer?: (question: AuthPrompt) => string | undefined;
  readonly now?: () => number;
}

/**
 * What the in-process runtime talks through while it signs an account in. The person reads the app's own words: the
 * runtime's are made for a terminal.
 */
export function buildAuthInteraction(options: AuthInteractionOptions): AuthInteraction {
  const { bridge, answer } = options;
  return {
    signal: bridge.stopped,
    prompt: async (question) => answer?.(question) ?? ask(question, options),
    notify: (event) => tell(event, options),
  };
}

async function ask(question: AuthPrompt, options: AuthInteractionOptions): Promise<string> {
  const words = await options.bridge.prompt(questionFor(question, options), question.signal);
  if (question.type !== 'secret') return words;
  const key = words.trim();
  if (key === '') throw new Error(signInNoKey({ provider: nameOf(options) }));
  return key;
}

function questionFor(question: AuthPrompt, options: AuthInteractionOptions): AuthPromptView {
  const { providerId, accountId, bridge } = options;
  const base = { promptId: randomUUID(), signInId: bridge.signInId, providerId, accountId };
  switch (question.type) {
    case 'select':
      return {
        ...base,
        kind: 'select',
        message: question.message,
        options: question.options.map(({ id, label }) => ({ id, label })),
      };
    case 'secret':
      return { ...base, kind: 'secret', message: signInAskKey({ provider: nameOf(options) }) };
    case 'manual_code':
      return { ...base, kind: 'text', message: signInAskCode() };
    case 'text': {
      const message = providerId === 'github-copilot' ? signInAskGitHub() : question.message;
      return { ...base, kind: 'text', message };
    }
  }
}

/** Only what the person has to act on is told; the rest is the runtime's account of itself. */
function tell(event: AuthEvent, options: AuthInteractionOptions): void {
  const { providerId, accountId, bridge, onFatal, now = Date.now } = options;
  const base = { signInId: bridge.signInId, providerId, accountId };
  if (event.type === 'device_code') {
    const { userCode, verificationUri: url, expiresInSeconds: lasts } = event;
    const expiry = lasts === undefined ? {} : { expiresAt: now() + lasts * 1000 };
    bridge.notify({ ...base, kind: 'device_code', message: signInTypeCode(), userCode, url, ...expiry });
  } else if (event.type === 'auth_url') {
    const { url } = event;
    bridge.notify({ ...base, kind: 'auth_url', message: signInOpenPage(), url });
    const back = returnAddressOf(url);
    const waiting = back && { port: Number(back.port), ended: bridge.stopped };
    bridge.openExternal(url, waiting).catch(onFatal);
  }
}

/** The address on this computer that the page leads back to, where it does. */
export function returnAddressOf(url: string): URL | undefined {
  const query = URL.parse(url)?.searchParams;
  const back = URL.parse(query?.get('redirect_uri') ?? query?.get('callback_url') ?? '');
  const isHere = back?.hostname === 'localhost' || back?.hostname === '127.0.0.1';
  return isHere && back.port !== '' ? back : undefined;
}

function nameOf({ providerId }: AuthInteractionOptions): string {
  return providerOf(providerId)?.name ?? providerId;
}
