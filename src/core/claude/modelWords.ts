/** What a model reads when its client had to leave in the midst of a turn, and the turn goes on with another. */
export const GO_ON_WORDS =
  'The app paused your turn for a moment; nobody asked anything new. Go on where you left off. A command that was still running was stopped: run it again if you still need it.';
