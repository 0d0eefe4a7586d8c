import type { AssistantMessageDiagnostic } from '@earendil-works/pi-ai';
import { bedrockProfileCannotSign, bedrockProfileRefused } from '../../../shared/i18n/messages.ts';
import { errorCode } from '../../common/errorCode.ts';
import { redactSecretWords } from '../../common/secretWords.ts';
import { CustomApiError } from '../customApi/customApiError.ts';

/** The account's AWS profile gave nothing to sign with. */
export class BedrockProfileError extends Error {
  override readonly name = 'BedrockProfileError';
  /** Signing in to AWS again can help. It can't where AWS knows who asks, and refuses them or has too much to do. */
  readonly needsSignIn: boolean;

  constructor(profile: string, cause: unknown) {
    const refusal = causesOf(cause).find(isOtherRefusal);
    const words = refusal
      ? bedrockProfileRefused({ profile, reason: redactSecretWords(refusal.message) })
      : bedrockProfileCannotSign({ profile });
    super(words, { cause });
    this.needsSignIn = refusal === undefined;
  }
}

export type BedrockConnectionFailure = 'destination' | 'certificate' | 'not-found' | 'unreachable';

interface AwsRefusal {
  readonly name: string;
  readonly status?: number | undefined;
  readonly message: string;
}

const CERTIFICATE_FAULT = /CERT|SELF_SIGNED|UNABLE_TO_|ALTNAME|CRL/;
const NOT_FOUND: ReadonlySet<unknown> = new Set(['ENOTFOUND', 'EAI_AGAIN', 'ENODATA']);
const NO_ANSWER: ReadonlySet<unknown> = new Set([
  ...['ECONNREFUSED', 'ECONNRESET', 'EHOSTUNREACH', 'ENETUNREACH', 'ETIMEDOUT', 'EPIPE', 'EPROTO'],
]);
/** They speak of the credential itself, and not of what it may do. */
const REFUSED_CREDENTIALS: ReadonlySet<string> = new Set([
  ...['UnrecognizedClientException', 'InvalidSignatureException', 'IncompleteSignatureException'],
  ...['ExpiredTokenException', 'MissingAuthenticationTokenException', 'InvalidClientTokenId'],
]);
/** A refused key comes under the same name as a model that the account may not use. */
const REFUSED_KEY = /\b(?:api key|bearer token|security token|authentication failed)\b/i;

/** What kept a request from reaching the other end; nothing where that answered. */
export function bedrockConnectionFailure(error: unknown): BedrockConnectionFailure | undefined {
  for (const one of causesOf(error)) {
    if (one instanceof CustomApiError && one.category === 'destination') return 'destination';
    const code = errorCode(one);
    if (CERTIFICATE_FAULT.test(String(code))) return 'certificate';
    if (NOT_FOUND.has(code)) return 'not-found';
    if (NO_ANSWER.has(code) || one.name === 'TimeoutError') return 'unreachable';
  }
  return undefined;
}

/** The refusal of AWS inside an error, however often it was wrapped, under its own name. */
export function bedrockProfileFailure(error: unknown): AwsRefusal | undefined {
  for (const one of causesOf(error)) {
    if (!one.name.endsWith('Exception') && !REFUSED_CREDENTIALS.has(one.name)) continue;
    return { name: one.name, status: statusOf(one), message: one.message };
  }
  return undefined;
}

/** Whether Bedrock refused the key itself, so that only another one helps. */
export function refusesBedrockKey(error: unknown): boolean {
  const refusal = bedrockProfileFailure(error);
  const status = refusal?.status ?? causesOf(error).map(statusOf).find(Boolean);
  if (status === 401) return true;
  if (refusal === undefined || status !== 403) return false;
  return REFUSED_CREDENTIALS.has(refusal.name) || REFUSED_KEY.test(refusal.message);
}

/** What a failed turn says. A refused key is worded as every provider's, by which the account is known to be signed out. */
export function bedrockFailureWords(error: unknown, hasKey: boolean): string {
  if (hasKey && refusesBedrockKey(error)) return '401 Amazon Bedrock refused this key.';
  const [outer] = causesOf(error);
  const refusal = bedrockProfileFailure(error);
  const words = refusal && [refusal.status, `${refusal.name}:`, refusal.message].filter(Boolean).join(' ');
  const own = outer?.message ?? String(error);
  return redactSecretWords(
    outer instanceof BedrockProfileError && outer.needsSignIn && words ? `${own} ${words}` : (words ?? own),
  );
}

/** Tells that nothing was inferred, so that no usage without a price is recorded. */
export function bedrockDiagnostic(error: unknown): AssistantMessageDiagnostic {
  const refusal = bedrockProfileFailure(error);
  const status = refusal?.status ?? causesOf(error).map(statusOf).find(Boolean);
  const isOfProfile = causesOf(error).some((one) => one instanceof BedrockProfileError);
  const code = refusal?.name ?? bedrockConnectionFailure(error) ?? (isOfProfile ? 'profile' : undefined);
  return {
    type: 'bedrock_response_failure',
    timestamp: Date.now(),
    details: {
      ...(status !== undefined && { status }),
      ...(code !== undefined && { errorCode: code }),
      ...(isOfProfile && { stage: 'credential_resolution' }),
    },
  };
}

/** By name, also at the head of the message: AWS's library passes some refusals on as words alone. */
const OTHER_REFUSAL = /^(?:AccessDenied|Forbidden|Throttling|TooManyRequests)(?:Exception)?\b/;

function isOtherRefusal(error: Error): boolean {
  return OTHER_REFUSAL.test(error.name) || OTHER_REFUSAL.test(error.message) || statusOf(error) === 429;
}

function causesOf(error: unknown): readonly Error[] {
  const causes: Error[] = [];
  for (let one = error; one instanceof Error && !causes.includes(one); one = one.cause) {
    causes.push(one);
    if (one instanceof AggregateError) causes.push(...one.errors.filter((each) => each instanceof Error));
  }
  return causes;
}

function statusOf(error: Error): number | undefined {
  const { httpStatusCode } = Object(Reflect.get(error, '$metadata'));
  return typeof httpStatusCode === 'number' ? httpStatusCode : undefined;
}
