/** The three kinds of data that a collector takes, each with a path of its own. */
export type Signal = 'metrics' | 'traces' | 'logs';

type Value =
  { readonly stringValue: string } | { readonly intValue: string } | { readonly doubleValue: number };
export interface KeyValue {
  readonly key: string;
  readonly value: Value;
}

export interface SumPoint {
  readonly attributes: readonly KeyValue[];
  readonly startTimeUnixNano: string;
  readonly timeUnixNano: string;
  readonly asDouble?: number;
  readonly asInt?: string;
}

export interface Span {
  readonly traceId: string;
  readonly spanId: string;
  readonly parentSpanId?: string;
  readonly name: string;
  readonly kind: number;
  readonly startTimeUnixNano: string;
  readonly endTimeUnixNano: string;
  readonly attributes: readonly KeyValue[];
  readonly status: { readonly code?: number };
}

export interface LogRecord {
  readonly timeUnixNano: string;
  readonly observedTimeUnixNano: string;
  readonly body: { readonly stringValue: string };
  readonly attributes: readonly KeyValue[];
}

/** What a body holds: one entry for each resource. Several bodies of a signal join into one by their entries. */
export type OtlpBody =
  | { readonly resourceMetrics: readonly object[] }
  | { readonly resourceSpans: readonly object[] }
  | { readonly resourceLogs: readonly object[] };

const ENTRIES = {
  metrics: 'resourceMetrics',
  traces: 'resourceSpans',
  logs: 'resourceLogs',
} as const satisfies Record<Signal, string>;

export const SPAN_KIND_INTERNAL = 1;
export const SPAN_KIND_CLIENT = 3;
export const STATUS_CODE_ERROR = 2;
const DELTA = 1;

/** Whose data it is, and which part of the app wrote it. */
export interface Origin {
  readonly resource: readonly KeyValue[];
  readonly scope: { readonly name: string; readonly version: string };
}

export interface Reading {
  readonly value: number;
  readonly at: number;
  readonly attributes: readonly KeyValue[];
}

export function entriesOf(signal: Signal, body: object): readonly object[] {
  const entries: unknown = Reflect.get(body, ENTRIES[signal]);
  return Array.isArray(entries) ? entries : [];
}

export function bodyOf(signal: Signal, entries: readonly object[]): object {
  return { [ENTRIES[signal]]: entries };
}

/** Fields without a value carry no attribute. */
export function attributes(
  fields: Readonly<Record<string, string | number | undefined>>,
): readonly KeyValue[] {
  return Object.entries(fields).flatMap(([key, value]) => {
    if (value === undefined) return [];
    if (typeof value === 'string') return { key, value: { stringValue: value } };
    return { key, value: Number.isInteger(value) ? { intValue: String(value) } : { doubleValue: value } };
  });
}

/** Milliseconds since the epoch as a collector counts time. */
export function nanos(ms: number): string {
  return String(BigInt(Math.round(ms)) * 1_000_000n);
}

/** The delta points of a sum: readings with the same attributes are one point, as late as the latest of them. */
export function sumPoints(
  readings: readonly Reading[],
  since: number,
  as: 'asDouble' | 'asInt',
): readonly SumPoint[] {
  const merged = Map.groupBy(readings, ({ attributes: named }) => JSON.stringify(named));
  return [...merged.values()].map((same): SumPoint => {
    const value = same.reduce((sum, reading) => sum + reading.value, 0);
    const at = Math.max(...same.map((reading) => reading.at));
    return {
      attributes: same[0]?.attributes ?? [],
      startTimeUnixNano: nanos(Math.min(since, at)),
      timeUnixNano: nanos(at),
      ...(as === 'asDouble' ? { asDouble: value } : { asInt: String(Math.round(value)) }),
    };
  });
}

export interface SumMetric {
  readonly name: string;
  readonly unit: string;
  readonly points: readonly SumPoint[];
}

export function metricsBody({ resource, scope }: Origin, metrics: readonly SumMetric[]): object {
  const told = metrics
    .filter(({ points }) => points.length > 0)
    .map(({ name, unit, points }) => ({
      name,
      unit,
      sum: { aggregationTemporality: DELTA, isMonotonic: true, dataPoints: points },
    }));
  if (told.length === 0) return bodyOf('metrics', []);
  return bodyOf('metrics', [
    { resource: { attributes: resource }, scopeMetrics: [{ scope, metrics: told }] },
  ]);
}

export function tracesBody({ resource, scope }: Origin, spans: readonly Span[]): object {
  return bodyOf('traces', [{ resource: { attributes: resource }, scopeSpans: [{ scope, spans }] }]);
}

export function logsBody({ resource, scope }: Origin, logRecords: readonly LogRecord[]): object {
  return bodyOf('logs', [{ resource: { attributes: resource }, scopeLogs: [{ scope, logRecords }] }]);
}
