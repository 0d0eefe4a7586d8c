import { refuseChangesOff } from '../../../../shared/i18n/messages.ts';
import type { ThisMac } from '../../../../shared/records/thisMac.ts';

type View = Extract<ThisMac, { readonly role: 'view' }>;

/** Whether the window shows another computer's steerwright. */
export function isView(thisMac: ThisMac): thisMac is View {
  return thisMac.role === 'view';
}

/** Whether the window can't change anything now, since the computer it shows is out of reach. */
export function changesOff(thisMac: ThisMac): boolean {
  return isView(thisMac) && thisMac.contact !== 'in-reach';
}

/** Why nothing can be changed, on a window of another computer. */
export function changesOffWords({ name }: View): string {
  return refuseChangesOff({ computer: name });
}
