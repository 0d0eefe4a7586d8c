/*
 * Checks a connection and its model with up to three live requests, and turns success into a proof
 * made of a profile name and a digest of the settings. One transport carries them all: the model
 * calls an echo tool, answers with the tool's result, then reads a picture in a fresh
 * conversation. A failure in the first two rejects; in the third it only leaves `readsPictures`
 * false, unless the check was cancelled. Matching recomputes profile and digest from a candidate,
 * so a proof lapses when one of those settings changes.
 */
import type { AssistantMessage, ImageContent, Message, Tool } from '@earendil-works/pi-ai';
import type { CustomApiInput, CustomApiModel, CustomApiProtocol } from '../../../shared/records/customApi.ts';
import { digestOf } from '../../common/digest.ts';
import { wordsOf } from '../wordsOf.ts';
import { approvedCustomApiCertificates } from './certificates.ts';
import { CustomApiError } from './customApiError.ts';
import { generateCustomApi } from './generate.ts';
import {
  type CustomApiTransport,
  type CustomApiTransportOptions,
  createCustomApiTransport,
} from './transport.ts';

/** The proof that a model can work over a connection as it was when it was checked. */
export interface CustomModelProof {
  /** Which check it passed. */
  readonly profile: string;
  /** What the check depended on. */
  readonly fingerprint: string;
  /**
   * Learned, not required: a proof matches whatever this says.
   */
  readonly readsPictures: boolean;
}

/** A connection and one of its models: all that a check sends with. */
export interface CustomConnectionCandidate extends Omit<CustomApiInput, 'models' | 'label'> {
  readonly model: CustomApiModel;
}

/** A new name, as after a change of the check, has every model checked again. */
const PROFILES: Readonly<Record<CustomApiProtocol, string>> = {
  'openai-completions': 'pi-capabilities-v4',
  'openai-responses': 'pi-capabilities-responses-v1',
  'anthropic-messages': 'pi-capabilities-messages-v1',
};

/**
 * The model must pass this to the tool and then repeat it; both are compared exactly.
 */
const ECHOED = 'STEERWRIGHT_CUSTOM_API_OK';
const ECHO: Tool = {
  name: 'steerwright_echo',
  description: 'Answers the text that it is called with.',
  parameters: { type: 'object', properties: { text: { type: 'string' } }, required: ['text'] },
};
/** Enough for a model that thinks first. */
const MAX_OUTPUT = 4_096;

const INSTRUCTIONS =
  'This is a synthetic API connection check. Do exactly what you are told, and nothing else.';
const TASK = `Call the tool ${ECHO.name} once, with text set to "${ECHOED}". Once you have its result, answer with that result alone: no tool, no other word.`;

/** Shows a number that no request tells in words. */
const PICTURE: ImageContent = {
  type: 'image',
  mimeType: 'image/png',
  data: 'iVBORw0KGgoAAAANSUhEUgAAAHgAAABaAQAAAABbe69CAAAA5klEQVR42tXUsRHDIAwFUHEUlGQDr5ANvFI2MKMxCiNQUnA4BknEkpNzHXWv4I4PkmCXBf/o7PY9wlH2u9ONo3K4MfyyGW7dvQq6srM2ni/shM7TTjqi07SXDug4vQyHBxnIT/Y6DOSGbvBib+iMruj68Xj/asgFXabNcLbkTHZsO5zYiezZbjiyIzosbI9eyQEN00v3kYIM5J29dld2I5vprbuwK/q4NXv0X/938BRf2EhnbSudtJ101PbSwZ/nAeOfDdqrcLt4E64Xi/nD+Gcb6axtpZO2k47aXjpoL3JfaP/HfnsD7s0xLBSzj8gAAAAASUVORK5CYII=',
};
/**
 * Belongs to the picture above: replace one and the other must follow, or no model counts as
 * reading pictures.
 */
const SHOWN = '47';

export function customApiProfile(protocol: CustomApiProtocol): string {
  return PROFILES[protocol];
}

/** Neither names nor prices are part of it. */
export function customModelFingerprint({ model, ...connection }: CustomConnectionCandidate): string {
  const { baseUrl, protocol, mode, credential, headers, exception, certificates } = connection;
  const { id, context, output } = model;
  // A missing `exception` and a false one give the same digest.
  const sent = { baseUrl, protocol, mode, credential, headers, exception: exception === true };
  // Certificates count by their fingerprints, not their PEM text, and having none equals an empty
  // list. Adding or removing a field here makes earlier proofs stop matching.
  return digestOf({ ...sent, authorities: certificates?.fingerprints ?? [], id, context, output });
}

export function customModelProofMatches(
  candidate: CustomConnectionCandidate,
  proof: CustomModelProof | undefined,
): boolean {
  // Without a proof the first comparison is already false, so `proof.fingerprint` is never read
  // from undefined.
  return (
    proof?.profile === customApiProfile(candidate.protocol) &&
    proof.fingerprint === customModelFingerprint(candidate)
  );
}

/**
 * The protocol goes on only as the `anthropic` flag, and certificates are put through approval
 * with their fingerprints and the mode each time options are built.
 */
export function transportOptions(
  { protocol, certificates, ...connection }: Omit<CustomConnectionCandidate, 'model'>,
  generation: 'check' | 'turn',
): CustomApiTransportOptions {
  return {
    ...connection,
    generation,
    anthropic: protocol === 'anthropic-messages',
    certificates: certificates
      ? approvedCustomApiCertificates(certificates.pem, certificates.fingerprints, connection.mode)
      : [],
  };
}

/**
 * Proves that a model calls a tool as it is told and answers as it is told, and learns whether it reads pictures. Rejects
 * with a `CustomApiError`.
 */
export async function checkCustomApiModel(
  candidate: CustomConnectionCandidate,
  signal?: AbortSignal,
  connect: (options: CustomApiTransportOptions) => CustomApiTransport = createCustomApiTransport,
): Promise<CustomModelProof> {
  const transport = connect(transportOptions(candidate, 'check'));
  // Declares picture input whatever the model's record says, since that is what the third request
  // finds out. The output cap is the smaller of the two limits: 2,000 stays 2,000, 32,000 becomes
  // 4,096, and a missing or zero limit also gives 4,096.
  const ask = (messages: readonly Exclude<Message, { role: 'system' }>[], tools: readonly Tool[]) =>
    generateCustomApi(transport, {
      protocol: candidate.protocol,
      model: { ...candidate.model, input: ['text', 'image'] },
      context: { instructions: INSTRUCTIONS, messages, tools },
      maxOutput: Math.min(MAX_OUTPUT, candidate.model.output || MAX_OUTPUT),
      ...(signal && { signal }),
    });
  try {
    const task = { role: 'user' as const, content: TASK, timestamp: 1 };
    const called = await ask([task], [ECHO]);
    // Throws on a wrong or missing call, before a second request is sent.
    const result = { ...echoOf(called), timestamp: 2 };
    // The whole exchange is sent again with the tool still on offer, so the model itself has to
    // stop calling and answer.
    const answered = await ask([task, called, result], [ECHO]);
    if (wordsOf(answered) !== ECHOED) throw new CustomApiError('incompatible');
    const question = 'Which number does this picture show? Answer with its digits alone.';
    // Any failure here becomes undefined, so a server that refuses pictures can still pass.
    const seen = await ask(
      [{ role: 'user', content: [{ type: 'text', text: question }, PICTURE], timestamp: 1 }],
      [],
    ).catch(() => undefined);
    // The catch above swallows a cancellation too; without this, a check stopped during the
    // picture would return a proof.
    if (signal?.aborted) throw new CustomApiError('cancelled');
    // Stripping non-word characters lets " 47." pass as "47", while "It shows 47" becomes
    // "Itshows47" and counts as not reading.
    return {
      profile: customApiProfile(candidate.protocol),
      fingerprint: customModelFingerprint(candidate),
      readsPictures: seen !== undefined && wordsOf(seen).replace(/\W/g, '') === SHOWN,
    };
  } finally {
    transport.close();
  }
}

/**
 * Looks at the first tool call only and tolerates words beside it. With no call at all, the name
 * is undefined and fails the same comparison.
 */
function echoOf({ content }: AssistantMessage) {
  const call = content.find((part) => part.type === 'toolCall');
  if (call?.name !== ECHO.name || call.arguments.text !== ECHOED) throw new CustomApiError('incompatible');
  return {
    role: 'toolResult' as const,
    toolCallId: call.id,
    toolName: call.name,
    content: [{ type: 'text' as const, text: ECHOED }],
    isError: false,
  };
}
