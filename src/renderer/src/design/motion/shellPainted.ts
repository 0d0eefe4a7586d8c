let painted = false;

/** Called once, when the shell's first frame is on screen. */
export function markShellPainted(): void {
  painted = true;
}

/** Whether what is drawn now comes after the page's first frame, and so may move in. */
export function hasShellPainted(): boolean {
  return painted;
}
