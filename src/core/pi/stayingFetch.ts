/** A person reads this in the words that `plainProblem` has for it. */
const SENT_ON = 'The server answered with a redirect to another address';

/** Ends with an error where `fetch` would follow a redirect: that could take a prompt, or a key, anywhere. */
export async function stayingFetch(input: string | URL | Request, init?: RequestInit): Promise<Response> {
  const response = await fetch(input, { ...init, redirect: 'manual' });
  if (!response.headers.has('location')) return response;
  await response.body?.cancel();
  throw new Error(SENT_ON);
}
