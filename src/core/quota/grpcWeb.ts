// Waits for a vendor whose usage address speaks gRPC-Web.

const FRAME_HEAD_BYTES = 5;
/**
 * The top bit of a frame's flag byte tells trailers from messages.
 */
const TRAILER_FLAG = 0x80;
/**
 * Each byte carries seven bits, so ten bytes are enough for 64 bits.
 */
const VARINT_BYTES_MAX = 10;

/** A body or a message that can't be decoded. */
export class ProtoDecodeError extends Error {
  override readonly name = 'ProtoDecodeError';
}

export interface GrpcWebResponse {
  readonly messages: readonly Uint8Array[];
  /** What follows the messages, such as "grpc-status", by names in lower case. */
  readonly trailers: Readonly<Record<string, string>>;
}

/** Reads the frames of an answer: a flag, the payload's length, and the payload. */
export function readGrpcWebResponse(body: Uint8Array): GrpcWebResponse {
  const messages: Uint8Array[] = [];
  const trailers: Record<string, string> = {};
  const view = viewOf(body);
  for (let at = 0; at < body.length; ) {
    // Checked before the length is read, since getUint32 throws a RangeError of its own past the
    // end of the view.
    if (at + FRAME_HEAD_BYTES > body.length) throw new ProtoDecodeError('A frame breaks off in its head.');
    const from = at + FRAME_HEAD_BYTES;
    // The length follows the flag as four big-endian bytes, which is the default of getUint32.
    // With at = 0 and the bytes 00 00 00 00 03, from is 5 and end is 8.
    const end = from + view.getUint32(at + 1);
    if (end > body.length) throw new ProtoDecodeError('A frame is longer than the body.');
    // A view into the body, not a copy: the messages returned share its memory.
    const payload = body.subarray(from, end);
    if ((body[at] ?? 0) & TRAILER_FLAG) Object.assign(trailers, trailersOf(payload));
    else messages.push(payload);
    at = end;
  }
  return { messages, trailers };
}

type ProtoValue = { readonly varint: bigint } | { readonly fixed: DataView } | { readonly bytes: Uint8Array };

/** The fields of a message by their numbers; of a repeated one the last counts. */
export type ProtoFields = ReadonlyMap<number, ProtoValue>;

/**
 * One cursor, at, is shared by the two closures, and readValue moves it through them. Nested
 * messages stay raw bytes until messageAt scans them.
 */
export function scanProtobuf(message: Uint8Array): ProtoFields {
  const fields = new Map<number, ProtoValue>();
  let at = 0;
  const varint = () => {
    let value = 0n;
    for (let place = 0; place < VARINT_BYTES_MAX; place += 1) {
      const byte = message[at];
      if (byte === undefined) throw new ProtoDecodeError('A number breaks off.');
      at += 1;
      // The lowest group comes first: AC 02 gives 44 + (2 << 7) = 300.
      value |= BigInt(byte & 0x7f) << BigInt(7 * place);
      if (byte < 0x80) return value;
    }
    throw new ProtoDecodeError('A number has no end.');
  };
  const take = (length: number) => {
    // The end of subarray is clamped to the message, so a result that is too short reveals a
    // broken field.
    const bytes = message.subarray(at, at + length);
    if (bytes.length < length) throw new ProtoDecodeError('A field is longer than its message.');
    at += length;
    return bytes;
  };
  while (at < message.length) {
    // The low three bits are the wire form and the rest is the field number: 0x12 is field 2 in
    // form 2.
    const key = Number(varint());
    fields.set(key >>> 3, readValue(key & 7, varint, take));
  }
  return fields;
}

export function varintAt(fields: ProtoFields, field: number): number | undefined {
  const value = fields.get(field);
  // Negative numbers arrive as 64-bit two's complement, so ten bytes that encode all ones must
  // become -1. Beyond 2^53 the conversion to Number loses precision.
  return value && 'varint' in value ? Number(BigInt.asIntN(64, value.varint)) : undefined;
}

/** A float or a double, as it was written. */
export function floatAt(fields: ProtoFields, field: number): number | undefined {
  const value = fields.get(field);
  if (!value || !('fixed' in value)) return undefined;
  // Protobuf writes fixed values little-endian, hence the explicit true.
  return value.fixed.byteLength === 4 ? value.fixed.getFloat32(0, true) : value.fixed.getFloat64(0, true);
}

export function bytesAt(fields: ProtoFields, field: number): Uint8Array | undefined {
  const value = fields.get(field);
  return value && 'bytes' in value ? value.bytes : undefined;
}

export function messageAt(fields: ProtoFields, field: number): ProtoFields | undefined {
  const bytes = bytesAt(fields, field);
  // An absent field gives undefined, while an empty message gives an empty map.
  return bytes && scanProtobuf(bytes);
}

/** A protobuf timestamp in milliseconds. */
export function timestampAt(fields: ProtoFields, field: number): number | undefined {
  const time = messageAt(fields, field);
  // Field 1 holds seconds and field 2 nanoseconds. A zero may be left out on the wire, so each
  // defaults to 0: 1 s and 500,000,000 ns give 1500.
  return time && (varintAt(time, 1) ?? 0) * 1000 + Math.trunc((varintAt(time, 2) ?? 0) / 1_000_000);
}

function readValue(wireType: number, varint: () => bigint, take: (length: number) => Uint8Array): ProtoValue {
  switch (wireType) {
    case 0:
      return { varint: varint() };
    case 1:
      return { fixed: viewOf(take(8)) };
    case 2:
      // The argument is evaluated first, so the cursor already stands behind the length when take
      // runs.
      return { bytes: take(Number(varint())) };
    case 5:
      return { fixed: viewOf(take(4)) };
    default:
      throw new ProtoDecodeError(`A field has the unknown form ${wireType}.`);
  }
}

function trailersOf(payload: Uint8Array): Readonly<Record<string, string>> {
  // Latin-1 maps every byte to one character, so decoding can't fail.
  const lines = Buffer.from(payload).toString('latin1').split('\r\n');
  return Object.fromEntries(
    lines.flatMap((line) => {
      const colon = line.indexOf(':');
      // Only the first colon separates, so a value may contain more. Lines without one, such as
      // the empty rest after the last line break, are dropped.
      return colon < 0 ? [] : [[line.slice(0, colon).trim().toLowerCase(), line.slice(colon + 1).trim()]];
    }),
  );
}

function viewOf({ buffer, byteOffset, byteLength }: Uint8Array): DataView {
  // The offset matters because a payload is a window into a larger buffer.
  return new DataView(buffer, byteOffset, byteLength);
}
