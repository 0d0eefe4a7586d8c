import type { CustodyChoice, CustodySlot, SecretCustody } from '../../core/host.ts';

const STORES: readonly CustodyChoice['store'][] = ['secrets', 'standby-lock'];
const SLOTS: readonly CustodySlot[] = ['root', 'authority-head'];

/**
 * The system's keyring names the key of a folder's secrets by that folder. After a move the same key goes by the new
 * folder's name as well; one that is there already stays.
 */
export async function carryKeys(
  from: (store: CustodyChoice['store']) => SecretCustody,
  to: (store: CustodyChoice['store']) => SecretCustody,
): Promise<void> {
  for (const store of STORES) {
    for (const slot of SLOTS) {
      const key = await from(store).read(slot);
      if (key.kind !== 'value') continue;
      const there = await to(store).read(slot);
      if (there.kind === 'absent') await to(store).write(slot, key.bytes);
      else if (there.kind === 'value') there.bytes.fill(0);
      key.bytes.fill(0);
    }
  }
}
