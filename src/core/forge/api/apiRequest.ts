import { ForgeError } from '../failures.ts';

/** The longest page that a path may ask for. */
export const API_PER_PAGE_MAX = 100;

/** A raw request past the checks that every code host shares, for the host's own dialect to place. */
export interface ApiShape {
  /** In capitals. */
  readonly method: string;
  readonly write: boolean;
  /** As they were written, still percent-encoded. */
  readonly segments: readonly string[];
  /** Without its "?"; empty when there is none. */
  readonly query: string;
}

const READS: ReadonlySet<string> = new Set(['GET', 'HEAD']);
const WRITES: ReadonlySet<string> = new Set(['POST', 'PUT', 'PATCH', 'DELETE']);
/** Letters, digits, and the marks that stand for themselves in a path. */
const SAFE_SEGMENT = /^(?:[\w.~!$&'()*+,;=:@-]|%[\da-f]{2})+$/i;
/** Decoded, these would end the segment or the whole path. */
const UNSAFE_DECODED = /[/\\?#\p{Cc}]/u;

export interface SegmentRules {
  /** The host names projects, files and branches by their whole paths, each as one segment with "%2F" in it. */
  readonly holdPaths?: boolean;
  /** The host has paths that end in a slash: their last segment is empty. */
  readonly endInSlash?: boolean;
}

/** Reads a raw request, and refuses whatever doesn't fit the grammar or could leave its place. */
export function parseApiRequest(
  method: string,
  path: string,
  bodyBytes: number,
  { holdPaths = false, endInSlash = false }: SegmentRules = {},
): ApiShape {
  const asked = method.toUpperCase();
  const write = WRITES.has(asked);
  if (!write && !READS.has(asked)) throw refusal(`the method ${method} is none of the API's`);
  if (!write && bodyBytes > 0) throw refusal(`a ${asked} carries no body`);
  if (!path.startsWith('/') || path.startsWith('//')) {
    throw refusal(
      `the path "${path}" must be relative and begin with one "/", without a host and without empty segments`,
    );
  }
  const [first = ''] = path.slice(1).split(/[/?#]/);
  if (decodedSegment(first)?.toLowerCase() === 'graphql') {
    throw refusal('GraphQL is not served here: use the REST API');
  }
  if (path.includes('#')) throw refusal(`the path "${path}" has a fragment`);
  const [place = '', query = ''] = path.split(/\?(.*)/s);
  const segments = place.slice(1).split('/');
  const isClosed = endInSlash && segments.length > 1 && segments.at(-1) === '';
  for (const segment of isClosed ? segments.slice(0, -1) : segments) {
    for (const name of holdPaths ? segment.split(/%2f/i) : [segment]) checkSegment(name, path);
  }
  return { method: asked, write, segments, query: canonicalQuery(query) };
}

/** Refuses a request before it leaves. */
export function refusal(words: string): ForgeError {
  return new ForgeError('refused', `Not sent: ${words}.`, { beforeSend: true });
}

function checkSegment(segment: string, path: string): void {
  if (segment === '') throw refusal(`the path "${path}" has an empty segment`);
  if (/%(?:2f|5c)/i.test(segment)) throw refusal(`"${segment}" holds an encoded separator`);
  if (!SAFE_SEGMENT.test(segment)) throw refusal(`"${segment}" holds a character that no path takes`);
  const decoded = decodedSegment(segment);
  // The address parser reads encoded dots as dots too.
  if (decoded === '.' || decoded === '..')
    throw refusal(`"${segment}" is "." or "..", which leads elsewhere`);
  if (decoded === undefined || UNSAFE_DECODED.test(decoded)) {
    throw refusal(`"${segment}" holds an encoded character that no path takes`);
  }
}

export function decodedSegment(segment: string): string | undefined {
  try {
    return decodeURIComponent(segment);
  } catch {
    return undefined;
  }
}

/** Letters, digits and the marks that never need it lose their percent-encoding. */
export function withPlainLetters(segment: string): string {
  return segment.replace(/%[\da-f]{2}/gi, (code) => {
    const letter = String.fromCharCode(Number.parseInt(code.slice(1), 16));
    return /[\w.~-]/.test(letter) ? letter : code;
  });
}

function canonicalQuery(written: string): string {
  const query = new URLSearchParams(written);
  const keys = [...query.keys()];
  const twice = keys.find((key, index) => keys.indexOf(key) !== index);
  if (twice !== undefined) throw refusal(`the query repeats "${twice}", so it is ambiguous`);
  const perPage = query.get('per_page');
  if (perPage !== null && !(Number(perPage) <= API_PER_PAGE_MAX)) {
    throw refusal(`per_page is at most ${API_PER_PAGE_MAX}`);
  }
  return query.toString();
}
