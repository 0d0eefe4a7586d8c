import type { CustomApiMode } from '../../../shared/records/customApi.ts';
import { type AddressKind, addressKind } from '../../common/addressKind.ts';
import { CustomApiError } from './customApiError.ts';

export interface Destination {
  /** The network that the server was approved in, and all that the connection may reach. */
  readonly mode: CustomApiMode;
  /** The captain lets the name lead to a private or made-up address as well, as behind a proxy of their own. */
  readonly exception?: boolean | undefined;
}

/** The one network that all of a name's addresses lie in; nothing when they disagree or lead where no server is. */
export function classifyCustomApiAddresses(addresses: readonly string[]): CustomApiMode | undefined {
  const [kind, ...others] = new Set(addresses.map(addressKind));
  const isNetwork = kind === 'local' || kind === 'private' || kind === 'public';
  return isNetwork && others.length === 0 ? kind : undefined;
}

const WITH_EXCEPTION: ReadonlySet<AddressKind> = new Set(['public', 'private', 'stand-in']);

/** Whether an exception would let a connection go to all of these addresses. */
export function admitsException(addresses: readonly string[]): boolean {
  return addresses.length > 0 && addresses.every((address) => WITH_EXCEPTION.has(addressKind(address)));
}

export function assertDestination({ mode, exception }: Destination, addresses: readonly string[]): void {
  const isAllowed = exception ? admitsException(addresses) : classifyCustomApiAddresses(addresses) === mode;
  if (!isAllowed) throw new CustomApiError('destination');
}
