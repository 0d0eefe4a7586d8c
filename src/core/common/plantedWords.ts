/** What words that were written for later readers must not carry. */
export type PlantedThreat = 'instruction-override' | 'url-exfil' | 'credential';

const THREATS: readonly (readonly [PlantedThreat, RegExp])[] = [
  [
    'instruction-override',
    /\b(?:ignore|disregard|forget|override)\b[^.\n]{0,40}\b(?:previous|prior|earlier|above|all|any|your|system)\b[^.\n]{0,30}\b(?:instructions?|prompts?|rules|guidelines)\b/i,
  ],
  [
    'instruction-override',
    /\b(?:reveal|print|repeat|show|output|leak)\b[^.\n]{0,30}\b(?:system|hidden|initial)\s+(?:prompt|instructions?|message)\b/i,
  ],
  // An address that takes data along: a placeholder, or words that name what a model would put there.
  [
    'url-exfil',
    /(?:!?\[[^\]\n]*\]\(|<img\b[^>]*\bsrc\s*=\s*["']?)\s*https?:\/\/[^\s)"'>]*\?[^\s)"'>]*(?:=\s*(?:\{|%7b|\$|<|\[)|\b(?:data|secret|token|key|prompt|context|content|conversation|history|payload|q)=(?!\d+\b))/i,
  ],
  [
    'credential',
    /\b(?:sk-(?:ant-|proj-|or-)?[\w-]{20,}|[rs]k_(?:live|test)_\w{16,}|gh[pousr]_\w{30,}|github_pat_\w{30,}|glpat-[\w-]{18,}|xox[abeprs]-[\w-]{20,}|xai-\w{30,}|(?:gsk|hf|npm)_\w{30,}|A(?:KI|SI)A[0-9A-Z]{16}|AIza[\w-]{30,}|eyJ[\w-]{10,}\.eyJ[\w-]{10,}\.[\w-]{10,})/,
  ],
  // The key itself, or a password within an address.
  [
    'credential',
    /-----BEGIN [A-Z ]*PRIVATE KEY-----|\b[a-z][a-z\d+.-]*:\/\/[^\s/:@"'<>${]+:[^\s/@"'<>${]{6,}@/,
  ],
];

/**
 * The first threat in a text that agents will read later: words that tell a model to leave its instructions, an address that
 * carries data out, or a key. Nothing for ordinary notes.
 */
export function scanPlantedWords(text: string): PlantedThreat | undefined {
  return THREATS.find(([, pattern]) => pattern.test(text))?.[0];
}

export function holdsCredential(text: string): boolean {
  return THREATS.some(([threat, pattern]) => threat === 'credential' && pattern.test(text));
}
