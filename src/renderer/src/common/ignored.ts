/**
 * Takes the failure of a request that nobody waits for: what it asked shows with the home's next push, or doesn't.
 */
export function ignored(): void {}
