import { networkInterfaces } from 'node:os';

const LOOK_MS = 5_000;
/** Later than any busy computer looks again: it slept, or was frozen. */
const SLEPT_MS = 4 * LOOK_MS;

/**
 * Tells when this computer woke or changed its network: a line that was open then looks open still, and may be dead. Until
 * the returned function is called.
 */
export function watchLine(told: () => void, now: () => number = Date.now): () => void {
  let looked = now();
  let network = addresses();
  const look = setInterval(() => {
    const [at, present] = [now(), addresses()];
    const isOther = at - looked > SLEPT_MS || present !== network;
    [looked, network] = [at, present];
    if (isOther) told();
  }, LOOK_MS);
  look.unref();
  return () => clearInterval(look);
}

function addresses(): string {
  const infos = Object.values(networkInterfaces()).flatMap((each) => each ?? []);
  return infos
    .filter(({ internal }) => !internal)
    .map(({ address }) => address)
    .toSorted()
    .join();
}
