/** Whether words are about the app itself: they are the steerwright's to read, wherever they are typed. */
export function isFeedbackRequest(text: string): boolean {
  return /^\s*\/feedback(?!\S)/.test(text);
}
