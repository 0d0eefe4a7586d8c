import { z } from 'zod';
import {
  customApiAccessRefused,
  customApiAuthority,
  customApiCancelled,
  customApiCertificate,
  customApiClosed,
  customApiContextLimit,
  customApiDestination,
  customApiHeader,
  customApiIncompatible,
  customApiKeyNeeded,
  customApiKeyRejected,
  customApiKeyUnsendable,
  customApiMalformed,
  customApiNotFound,
  customApiOversized,
  customApiRedirected,
  customApiRefused,
  customApiServerFault,
  customApiStalled,
  customApiTimeout,
  customApiToken,
  customApiTooBusy,
  customApiUnreachable,
} from './i18n/messages.ts';

/** All that is ever told of a failure of the captain's own server: none of its words, and none of the network's. */
const FAILURE_WORDS = {
  'access-refused': customApiAccessRefused,
  authority: customApiAuthority,
  cancelled: customApiCancelled,
  certificate: customApiCertificate,
  closed: customApiClosed,
  'context-limit': customApiContextLimit,
  destination: customApiDestination,
  incompatible: customApiIncompatible,
  header: customApiHeader,
  'key-needed': customApiKeyNeeded,
  'key-rejected': customApiKeyRejected,
  'key-unsendable': customApiKeyUnsendable,
  malformed: customApiMalformed,
  'not-found': customApiNotFound,
  oversized: customApiOversized,
  redirected: customApiRedirected,
  refused: customApiRefused,
  'server-fault': customApiServerFault,
  stalled: customApiStalled,
  timeout: customApiTimeout,
  token: customApiToken,
  'too-busy': customApiTooBusy,
  unreachable: customApiUnreachable,
} as const;

export type CustomApiFailureCategory = keyof typeof FAILURE_WORDS;

export const customApiFailureCategorySchema = z.enum(
  Object.keys(FAILURE_WORDS) as [CustomApiFailureCategory, ...CustomApiFailureCategory[]],
);

export function customApiFailureWords(category: CustomApiFailureCategory): string {
  return FAILURE_WORDS[category]();
}
