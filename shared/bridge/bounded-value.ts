/** How much a page may send. Text and key lengths count UTF-16 code units. */
export interface ValueLimits {
  readonly maximumArrayLength: number;
  /** Limits containers only: what stands inside the deepest one is free. */
  readonly maximumDepth: number;
  readonly maximumObjectKeys: number;
  readonly maximumStringLength: number;
  /** Without it no byte array passes. */
  readonly maximumBinaryLength?: number;
}

const MAXIMUM_KEY_LENGTH = 120;

/** True for plain data within the limits; dates, maps, instances of classes and numbers that aren't finite never pass. */
export function isBoundedValue(value: unknown, limits: ValueLimits, depth = 0): boolean {
  if (value === null || value === undefined || typeof value === 'boolean') return true;
  if (typeof value === 'number') return Number.isFinite(value);
  if (typeof value === 'string') return value.length <= limits.maximumStringLength;
  if (value instanceof Uint8Array) return value.length <= (limits.maximumBinaryLength ?? -1);
  if (depth >= limits.maximumDepth) return false;
  if (Array.isArray(value)) {
    return (
      value.length <= limits.maximumArrayLength &&
      value.every((item) => isBoundedValue(item, limits, depth + 1))
    );
  }
  return isPlainRecord(value) && isBoundedRecord(value, limits, depth);
}

function isBoundedRecord(record: Record<string, unknown>, limits: ValueLimits, depth: number): boolean {
  const entries = Object.entries(record);
  if (entries.length > limits.maximumObjectKeys) return false;
  return entries.every(
    ([key, item]) => key.length <= MAXIMUM_KEY_LENGTH && isBoundedValue(item, limits, depth + 1),
  );
}

export function isPlainRecord(value: unknown): value is Record<string, unknown> {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === null || prototype === Object.prototype;
}
