/*
 * Turns an export of log records, in JSON or in the protocol's binary form, into the costs it
 * reports. Both forms are first reduced to the same shape, a map of attribute names to text for
 * each record, so that one function can decide what counts as a cost. The binary side walks nested
 * messages by field number with a small parser of its own. Malformed JSON or a message that is cut
 * short throws, and the caller has to handle that.
 */
import type { ReportedCost } from './callCost.ts';

/** A log record's attributes by name, each as text. */
type Attributes = ReadonlyMap<string, string>;

const COST_RECORD = 'api_request';

/** The costs in an export of logs; every other record, identity and content in it is passed over. */
export function readReportedCosts(body: Buffer, contentType: string): readonly ReportedCost[] {
  // Whatever does not name JSON in its content type is read as binary, an empty type included.
  const records = contentType.includes('json') ? jsonRecords(body) : protobufRecords(body);
  return records.flatMap((attributes) => costOf(attributes) ?? []);
}

/**
 * A record without a session, request, model or readable cost gives nothing. A cost of 0 is kept,
 * because only undefined is turned away.
 */
function costOf(attributes: Attributes): ReportedCost | undefined {
  const sessionId = attributes.get('session.id');
  const requestId = attributes.get('request_id');
  const model = attributes.get('model');
  const cost = numberOf(attributes, 'cost_usd');
  if (
    attributes.get('event.name') !== COST_RECORD ||
    !sessionId ||
    !requestId ||
    !model ||
    cost === undefined
  ) {
    return undefined;
  }
  const counts = [
    ['input', 'input_tokens'],
    ['output', 'output_tokens'],
    ['cacheRead', 'cache_read_tokens'],
    ['cacheWrite', 'cache_creation_tokens'],
    ['reasoning', 'thinking_tokens'],
  ] as const;
  // A count that the record lacks is left out and not set to 0, so unknown stays distinct from
  // none.
  const known = counts.flatMap(([count, name]) => {
    const value = numberOf(attributes, name);
    return value === undefined ? [] : [[count, value] as const];
  });
  return { sessionId, cost: { requestId, model, cost, ...Object.fromEntries(known) } };
}

function numberOf(attributes: Attributes, name: string): number | undefined {
  const text = attributes.get(name);
  const value = Number(text);
  // Number('') is 0, so empty text has to be excluded by hand or it would pass for a real count.
  return text === undefined || text === '' || !Number.isFinite(value) ? undefined : value;
}

function jsonRecords(body: Buffer): readonly Attributes[] {
  // Object() turns null or a bare number into something that can be destructured, so such a body
  // yields no records.
  const { resourceLogs = [] } = Object(JSON.parse(body.toString('utf8')));
  const records = listOf(resourceLogs)
    .flatMap((resource) => listOf(resource.scopeLogs))
    .flatMap((scope) => listOf(scope.logRecords));
  return records.map(
    (record) =>
      new Map(
        listOf(record.attributes).flatMap(({ key, value }) => {
          // Integers may come as text or as numbers; String() below makes them alike. Values of
          // other kinds, such as booleans, are dropped.
          const { stringValue, intValue, doubleValue } = Object(value);
          const text = stringValue ?? intValue ?? doubleValue;
          return text === undefined ? [] : [[String(key), String(text)]];
        }),
      ),
  );
}

function listOf(value: unknown): readonly Record<string, unknown>[] {
  return Array.isArray(value) ? value : [];
}

/** Where the protocol's messages keep what leads to an attribute. */
const FIELD = { resourceLogs: 1, scopeLogs: 2, logRecords: 2, attributes: 6, key: 1, value: 2 } as const;

function protobufRecords(body: Buffer): readonly Attributes[] {
  const records = messagesIn([body], FIELD.resourceLogs, FIELD.scopeLogs, FIELD.logRecords);
  return records.map(
    (record) =>
      new Map(
        messagesIn([record], FIELD.attributes).flatMap((pair) => {
          const [key] = messagesIn([pair], FIELD.key);
          const [value] = messagesIn([pair], FIELD.value);
          const text = value && textOfAnyValue(value);
          return key === undefined || text === undefined ? [] : [[key.toString('utf8'), text]];
        }),
      ),
  );
}

/** The messages found by following one field number after the other. */
function messagesIn(messages: readonly Buffer[], ...path: readonly number[]): readonly Buffer[] {
  // Each step replaces the found messages with the contents of their matching fields. With the
  // path 1, 2, 2 an export becomes its resources, then their scopes, then their records.
  return path.reduce<readonly Buffer[]>(
    (found, number) =>
      found.flatMap((message) =>
        fieldsOf(message).flatMap((field) => (field.number === number && field.bytes ? [field.bytes] : [])),
      ),
    messages,
  );
}

const TEXT = 1;
const INTEGER = 3;
const DOUBLE = 4;

function textOfAnyValue(value: Buffer): string | undefined {
  for (const { number, bytes, varint } of fieldsOf(value)) {
    if (number === TEXT && bytes) return bytes.toString('utf8');
    // A negative number is sent as its 64-bit two's complement, so 2^64 - 1 has to be read back as
    // -1.
    if (number === INTEGER && varint !== undefined) return BigInt.asIntN(64, varint).toString();
    if (number === DOUBLE && bytes?.length === 8) return String(bytes.readDoubleLE());
  }
  return undefined;
}

/**
 * Kind 0 fills `varint`; kinds 1, 2 and 5 fill `bytes`. No field has both.
 */
interface Field {
  readonly number: number;
  readonly varint?: bigint;
  readonly bytes?: Buffer;
}

/** The fields of one message; throws when it ends within one. */
function fieldsOf(message: Buffer): readonly Field[] {
  const fields: Field[] = [];
  let at = 0;
  // Seven bits a byte, lowest first, until a byte below 0x80: 0xac, 0x02 gives 44 + 256 = 300.
  // BigInt keeps all 64 bits, and readUInt8 throws past the end of the message.
  const varint = () => {
    let value = 0n;
    for (let shift = 0n; ; shift += 7n) {
      const byte = message.readUInt8(at);
      at += 1;
      value |= BigInt(byte & 0x7f) << shift;
      if (byte < 0x80) return value;
    }
  };
  const bytes = (length: number) => {
    // subarray would quietly return fewer bytes, so the length is checked first.
    if (at + length > message.length) throw new RangeError('The message ends within a field.');
    at += length;
    return message.subarray(at - length, at);
  };
  while (at < message.length) {
    // The tag holds the number above its lowest three bits: 50 is field 6 of kind 2. Fields that
    // nobody asks for are still parsed, since their size tells where the next one starts.
    const tag = Number(varint());
    const number = tag >>> 3;
    const kind = tag & 7;
    if (kind === 0) fields.push({ number, varint: varint() });
    else if (kind === 1) fields.push({ number, bytes: bytes(8) });
    else if (kind === 2) fields.push({ number, bytes: bytes(Number(varint())) });
    else if (kind === 5) fields.push({ number, bytes: bytes(4) });
    else throw new RangeError(`Unknown kind of field: ${kind}`);
  }
  return fields;
}
