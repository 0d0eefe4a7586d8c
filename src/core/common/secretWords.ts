/**
 * A name that says its value is a credential, in an assignment or a JSON text, and all of the value. Of a text that ends
 * inside the quotes, that is the rest.
 */
const assignment = (...before: readonly RegExp[]) =>
  new RegExp(
    [
      /(?:\\?["'](?=[\w.-]+\\?["']))?(?<![\w.-])/,
      ...before,
      /(?:[\w.-]*(?:password|secret)|(?:[\w.-]*(?:[._-]|(?-i:[a-z\d](?=[A-Z]))|api|access|auth|client|private|refresh|secret))?(?:key|session|token))/,
      /\\?["']?\s*(?::=?|=>?(?!=))\s*/,
      /(?:\$?"(?:[^"\\]|\\.?)*(?:"|$)|\$?'(?:[^'\\]|\\.?)*(?:'|$)|(?:[^\s\\]|\\.)+)/,
    ]
      .map(({ source }) => source)
      .join(''),
    'gis',
  );

/** Each is taken out in this order: where two would take the same words, the first does. */
const credentials = (assigned: RegExp): readonly (readonly [RegExp, string])[] => [
  [/\b(?:authorization|cookie|set-cookie)\\?["']?\s*[:=].*$/gim, '[redacted credential]'],
  [assigned, '[redacted credential]'],
  [/\bBearer\s+[\w.~+/-]+=*/gi, 'Bearer [redacted]'],
  [/(?<=\/\/)[^\s/@]+@/g, '[redacted]@'],
  [
    /\b(?:sk|pk|rk|gsk|hf|xai|nvapi|pplx|gh[oprsu]|github_pat|glpat|xox[abeprs])[-_][\w*-]{6,}|\b(?:AIza|AKIA|ASIA|eyJ|ya29\.)[\w.-]{8,}/g,
    '[redacted api key]',
  ],
];

/** In code a bare `key:` names a field or its type, and a bare `key =>` what a function takes. */
const IN_WORK = credentials(assignment(/(?!(?:key|session|token)(?::|\s*=>))/));

const IN_FAILURES = [
  ...credentials(assignment()),
  // Nobody says words like these: it is an id or a token, and which of them can't be told.
  [/(?<![A-Za-z0-9])(?=[A-Za-z]*\d)(?=\d*[A-Za-z])[A-Za-z0-9]{24,}/g, '[redacted]'],
] as const;

/**
 * A failure's words without the keys, tokens and passwords that they may quote; its status code and plain words stay.
 * Providers repeat what they were sent, so every such text goes through here before it is saved, shown or logged.
 */
export function redactSecretWords(words: string): string {
  return without(IN_FAILURES, words);
}

/** The words of somebody's work without the credentials in them. Code and the ids of commits stay readable. */
export function redactCredentials(words: string): string {
  return without(IN_WORK, words);
}

function without(secrets: typeof IN_WORK, words: string): string {
  return secrets.reduce((text, [secret, mark]) => text.replace(secret, mark), words);
}
