import { isRecord } from '../../../shared/common/isRecord.ts';
import { jsonIn } from '../../../shared/common/jsonIn.ts';
import type { ApiAnswer } from './forgeApi.ts';

/** The answer of a host that names the next page in the body, with the header in which others name it. */
export function withNextLink(
  answer: ApiAnswer,
  nextIn: (body: Readonly<Record<string, unknown>>) => string | undefined,
): ApiAnswer {
  if (answer.isCut || !answer.body.startsWith('{')) return answer;
  const body = jsonIn(answer.body);
  const next = isRecord(body) ? nextIn(body) : undefined;
  if (next === undefined) return answer;
  const headers = new Headers(answer.headers);
  headers.set('link', `<${next}>; rel="next"`);
  return { ...answer, headers };
}
