/** Neutral is the quiet rule; ok, warn and danger tell a real state and never decorate; you is the captain's own. */
export type Tone = 'neutral' | 'info' | 'ok' | 'warn' | 'danger' | 'you';
