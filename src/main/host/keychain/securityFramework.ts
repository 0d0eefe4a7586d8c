// Waits for the app on a Mac: nobody could run these calls there yet.

import { dlopen, getRawPointer, toBuffer } from 'node:ffi';

const FRAMEWORKS = '/System/Library/Frameworks';
const POINTER_BYTES = 8;
const LENGTH_BYTES = 4;
const PATH_BYTES = 1_024;
const WORDS_BYTES = 512;
const UTF8 = 0x08000100;
const APPLE_TOOL = '/usr/bin/security';

const status = 'int32';
const length = 'uint32';
const pointer = 'pointer';

const SECURITY = {
  SecKeychainSetUserInteractionAllowed: { arguments: ['uint8'], return: status },
  SecKeychainOpen: { arguments: ['string', pointer], return: status },
  SecKeychainGetStatus: { arguments: [pointer, pointer], return: status },
  SecKeychainGetPath: { arguments: [pointer, pointer, pointer], return: status },
  SecKeychainUnlock: { arguments: [pointer, length, pointer, 'uint8'], return: status },
  SecKeychainFindGenericPassword: {
    arguments: [pointer, length, pointer, length, pointer, pointer, pointer, pointer],
    return: status,
  },
  SecKeychainAddGenericPassword: {
    arguments: [pointer, length, pointer, length, pointer, length, pointer, pointer],
    return: status,
  },
  SecKeychainItemModifyAttributesAndData: { arguments: [pointer, pointer, length, pointer], return: status },
  SecKeychainItemDelete: { arguments: [pointer], return: status },
  SecKeychainItemCopyContent: { arguments: [pointer, pointer, pointer, pointer, pointer], return: status },
  SecKeychainItemFreeContent: { arguments: [pointer, pointer], return: status },
  SecKeychainItemCopyKeychain: { arguments: [pointer, pointer], return: status },
  SecKeychainItemCopyAccess: { arguments: [pointer, pointer], return: status },
  SecAccessCopyACLList: { arguments: [pointer, pointer], return: status },
  SecACLCopyContents: { arguments: [pointer, pointer, pointer, pointer], return: status },
  SecTrustedApplicationCopyData: { arguments: [pointer, pointer], return: status },
  SecCopyErrorMessageString: { arguments: [status, pointer], return: pointer },
} as const;

const FOUNDATION = {
  CFRelease: { arguments: [pointer], return: 'void' },
  CFArrayGetCount: { arguments: [pointer], return: 'int64' },
  CFArrayGetValueAtIndex: { arguments: [pointer, 'int64'], return: pointer },
  CFDataGetLength: { arguments: [pointer], return: 'int64' },
  CFDataGetBytePtr: { arguments: [pointer], return: pointer },
  CFStringGetCString: { arguments: [pointer, pointer, 'int64', length], return: 'uint8' },
} as const;

type Pointer = bigint | Buffer | null;
/** The frameworks' functions by name: numbers, addresses and memory, as C has them. */
export type SecurityFunctions = Readonly<
  Record<
    keyof typeof SECURITY | keyof typeof FOUNDATION,
    (...args: readonly (Pointer | number | string)[]) => unknown
  >
>;

/** Nothing where there are no such frameworks. */
export function loadSecurityFunctions(): SecurityFunctions | undefined {
  if (process.platform !== 'darwin') return undefined;
  try {
    return {
      ...dlopen(`${FRAMEWORKS}/Security.framework/Security`, SECURITY).functions,
      ...dlopen(`${FRAMEWORKS}/CoreFoundation.framework/CoreFoundation`, FOUNDATION).functions,
    } as unknown as SecurityFunctions;
  } catch {
    return undefined;
  }
}

export interface FoundItem {
  readonly status: number;
  /** The caller releases it. */
  readonly item?: bigint;
  /** A copy, which the caller fills with zeros after use. */
  readonly bytes?: Buffer;
}

/** One function a call. Whatever a call was handed by the system is given back, also where it fails. */
export class SecurityFramework {
  readonly #functions: SecurityFunctions;

  constructor(functions: SecurityFunctions) {
    this.#functions = functions;
  }

  allowInteraction(allowed: boolean): number {
    return this.#status('SecKeychainSetUserInteractionAllowed', allowed ? 1 : 0);
  }

  /** The keychain of a file, which the caller releases. */
  open(path: string): { readonly status: number; readonly keychain?: bigint } {
    const { status: opened, found } = this.#copied('SecKeychainOpen', path);
    return { status: opened, ...(found !== undefined && { keychain: found }) };
  }

  /** What the framework says of a keychain's state: 1 is unlocked, 2 readable, 4 writable. */
  flags(keychain: bigint): { readonly status: number; readonly flags: number } {
    const flags = Buffer.alloc(LENGTH_BYTES);
    return { status: this.#status('SecKeychainGetStatus', keychain, flags), flags: flags.readUInt32LE() };
  }

  pathOf(keychain: bigint): string | undefined {
    const [size, path] = [Buffer.alloc(LENGTH_BYTES), Buffer.alloc(PATH_BYTES)];
    size.writeUInt32LE(PATH_BYTES);
    if (this.#status('SecKeychainGetPath', keychain, size, path) !== 0) return undefined;
    return path.toString('utf8', 0, size.readUInt32LE());
  }

  /** Without a password of the app's: the system asks the person in its own dialog. */
  unlock(keychain: bigint): number {
    return this.#status('SecKeychainUnlock', keychain, 0, null, 0);
  }

  /** Only a call that wants the value may need a dialog. */
  find(
    keychain: bigint | null,
    service: string,
    account: string | undefined,
    wantsValue: boolean,
  ): FoundItem {
    const [size, data, item] = [LENGTH_BYTES, POINTER_BYTES, POINTER_BYTES].map((bytes) =>
      Buffer.alloc(bytes),
    );
    const [name, owner] = [Buffer.from(service), Buffer.from(account ?? '')];
    const wanted = wantsValue ? [size, data] : [null, null];
    const found = this.#status(
      'SecKeychainFindGenericPassword',
      ...[keychain, name.length, name, owner.length, account === undefined ? null : owner],
      ...[...wanted, item].map((one) => one ?? null),
    );
    const address = addressIn(item);
    if (found !== 0 || address === undefined) return { status: found };
    if (!wantsValue) return { status: found, item: address };
    const value = addressIn(data);
    try {
      const bytes = value === undefined ? Buffer.alloc(0) : toBuffer(value, size?.readUInt32LE() ?? 0, true);
      return { status: found, item: address, bytes };
    } finally {
      if (value !== undefined) this.#status('SecKeychainItemFreeContent', null, value);
    }
  }

  add(keychain: bigint, service: string, account: string, bytes: Uint8Array): number {
    const [name, owner] = [Buffer.from(service), Buffer.from(account)];
    const value = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    return this.#status(
      'SecKeychainAddGenericPassword',
      ...[keychain, name.length, name, owner.length, owner, value.length, value, null],
    );
  }

  replace(item: bigint, bytes: Uint8Array): number {
    const value = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.byteLength);
    return this.#status('SecKeychainItemModifyAttributesAndData', item, null, value.length, value);
  }

  remove(item: bigint): number {
    return this.#status('SecKeychainItemDelete', item);
  }

  /** The keychain that holds an item, which the caller releases. */
  keychainOf(item: bigint): bigint | undefined {
    return this.#copied('SecKeychainItemCopyKeychain', item).found;
  }

  /** When the item was changed last, and whose it is. */
  attributes(item: bigint): { readonly modifiedAt?: string; readonly account?: string } {
    // Two records of tag, length and address, and the list that leads to them.
    const asked = Buffer.alloc(2 * ATTRIBUTE_BYTES);
    asked.writeUInt32LE(MODIFIED_AT, 0);
    asked.writeUInt32LE(ACCOUNT, ATTRIBUTE_BYTES);
    const list = Buffer.alloc(2 * POINTER_BYTES);
    list.writeUInt32LE(2);
    list.writeBigUInt64LE(getRawPointer(asked), POINTER_BYTES);
    if (this.#status('SecKeychainItemCopyContent', item, null, list, null, null) !== 0) return {};
    const [modifiedAt, account] = [0, ATTRIBUTE_BYTES].map((at) => {
      const address = addressIn(asked.subarray(at + 2 * LENGTH_BYTES));
      if (address === undefined) return undefined;
      const text = toBuffer(address, asked.readUInt32LE(at + LENGTH_BYTES), true).toString('utf8');
      return text.replace(/\0+$/, '');
    });
    this.#status('SecKeychainItemFreeContent', list, null);
    return { ...(modifiedAt && { modifiedAt }), ...(account !== undefined && { account }) };
  }

  /** Whether the item's owner lets Apple's own command read it. */
  trustsAppleTool(item: bigint): boolean {
    return this.#within('SecKeychainItemCopyAccess', item, (access) =>
      this.#within('SecAccessCopyACLList', access, (lists) =>
        this.#some(lists, (list) => {
          const [programs, description, prompt] = [POINTER_BYTES, POINTER_BYTES, POINTER_BYTES].map((bytes) =>
            Buffer.alloc(bytes),
          ) as [Buffer, Buffer, Buffer];
          if (this.#status('SecACLCopyContents', list, programs, description, prompt) !== 0) return false;
          const trusted = addressIn(programs);
          const isListed =
            trusted !== undefined && this.#some(trusted, (program) => this.#isAppleTool(program));
          for (const copied of [trusted, addressIn(description)])
            if (copied !== undefined) this.release(copied);
          return isListed;
        }),
      ),
    );
  }

  words(code: number): string {
    const text = this.#functions.SecCopyErrorMessageString(code, null);
    if (typeof text !== 'bigint' || text === 0n) return '';
    const words = Buffer.alloc(WORDS_BYTES);
    this.#functions.CFStringGetCString(text, words, words.length, UTF8);
    this.release(text);
    return words.toString('utf8', 0, words.indexOf(0));
  }

  release(address: bigint): void {
    this.#functions.CFRelease(address);
  }

  #isAppleTool(program: bigint): boolean {
    return this.#within('SecTrustedApplicationCopyData', program, (data) => {
      const size = Number(this.#functions.CFDataGetLength(data));
      const bytes = this.#functions.CFDataGetBytePtr(data);
      if (typeof bytes !== 'bigint') return false;
      return toBuffer(bytes, size, true).toString('utf8').split('\0', 1)[0] === APPLE_TOOL;
    });
  }

  #some(array: bigint, fits: (member: bigint) => boolean): boolean {
    const count = Number(this.#functions.CFArrayGetCount(array));
    return Array.from({ length: count }, (_, place) =>
      this.#functions.CFArrayGetValueAtIndex(array, place),
    ).some((member) => typeof member === 'bigint' && fits(member));
  }

  #within(name: keyof typeof SECURITY, of: bigint, look: (found: bigint) => boolean): boolean {
    const { found } = this.#copied(name, of);
    if (found === undefined) return false;
    try {
      return look(found);
    } finally {
      this.release(found);
    }
  }

  /** A function that writes the address of what it made into its last argument. */
  #copied(name: keyof typeof SECURITY, of: bigint | string) {
    const made = Buffer.alloc(POINTER_BYTES);
    const code = this.#status(name, of, made);
    return { status: code, found: code === 0 ? addressIn(made) : undefined };
  }

  #status(name: keyof typeof SECURITY, ...args: readonly (Pointer | number | string)[]): number {
    return Number(this.#functions[name](...args));
  }
}

const ATTRIBUTE_BYTES = 2 * POINTER_BYTES;
/** Four letters as one number, which is how the keychain names what it knows of an item. */
const MODIFIED_AT = Buffer.from('mdat').readUInt32BE();
const ACCOUNT = Buffer.from('acct').readUInt32BE();

function addressIn(memory: Buffer | undefined): bigint | undefined {
  const address = memory?.readBigUInt64LE() ?? 0n;
  return address === 0n ? undefined : address;
}
