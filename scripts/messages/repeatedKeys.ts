const TOKEN = /"(?:[^"\\]|\\.)*"|[{}]/g;

/** The top-level keys that a valid JSON object holds more than once, which reading it would silently drop. */
export function repeatedKeys(json: string): readonly string[] {
  const seen = new Set<string>();
  const repeated: string[] = [];
  let depth = 0;
  for (const { 0: token, index } of json.matchAll(TOKEN)) {
    if (token === '{') depth += 1;
    else if (token === '}') depth -= 1;
    else if (depth === 1 && /^\s*:/.test(json.slice(index + token.length, index + token.length + 20))) {
      if (seen.has(token)) repeated.push(token.slice(1, -1));
      seen.add(token);
    }
  }
  return repeated;
}
