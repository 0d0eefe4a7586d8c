import type { ApiAnswer } from './forgeApi.ts';

/** The answer of a host that names the next page in the body, with the header in which others name it. */
export function withNextLink(
  answer: ApiAnswer,
  nextIn: (body: Readonly<Record<string, unknown>>) => string | undefined,
): ApiAnswer {
  if (answer.isCut || !answer.body.startsWith('{')) return answer;
  const next = nextIn(fieldsOf(answer.body));
  if (next === undefined) return answer;
  const headers = new Headers(answer.headers);
  headers.set('link', `<${next}>; rel="next"`);
  return { ...answer, headers };
}

function fieldsOf(text: string): Readonly<Record<string, unknown>> {
  try {
    return JSON.parse(text);
  } catch {
    return {};
  }
}
