export interface ValueCodec {
  encode(value: unknown): string;
  decode(text: string): unknown;
}

export interface Base64 {
  encode(bytes: Uint8Array): string;
  decode(text: string): Uint8Array;
}

/**
 * Carries structured values as text. Whatever JSON cannot say becomes a record marked with `$`; records that have
 * such a key themselves are wrapped, so nothing a page sends can pass for one. Runs on both ends.
 */
export function createValueCodec(base64: Base64): ValueCodec {
  // Taken at the start: the page may replace them later.
  const { stringify, parse } = JSON;
  const { entries, fromEntries, hasOwn } = Object;
  const { isArray } = Array;

  const marked = ($: string, value?: unknown) => ({ $, value });

  function pack(value: unknown): unknown {
    if (value === null || typeof value === 'string' || typeof value === 'boolean') return value;
    if (value === undefined) return marked('undefined');
    if (typeof value === 'number')
      return Number.isFinite(value) && !Object.is(value, -0)
        ? value
        : marked('number', `${packNumber(value)}`);
    if (typeof value === 'bigint') return marked('bigint', `${value}`);
    if (typeof value !== 'object') throw new TypeError(`A ${typeof value} cannot be sent.`);
    if (isArray(value)) return value.map(pack);
    if (value instanceof Date) return marked('date', value.getTime());
    if (value instanceof Map) return marked('map', pack([...value]));
    if (value instanceof Set) return marked('set', pack([...value]));
    if (value instanceof ArrayBuffer) return marked('bytes', base64.encode(new Uint8Array(value)));
    if (ArrayBuffer.isView(value))
      return marked('bytes', base64.encode(new Uint8Array(value.buffer, value.byteOffset, value.byteLength)));
    if (value instanceof Error) return marked('error', [value.name, value.message]);
    const record = fromEntries(entries(value).map(([key, item]) => [key, pack(item)]));
    return hasOwn(record, '$') ? marked('record', record) : record;
  }

  function packNumber(value: number): string {
    return Object.is(value, -0) ? '-0' : String(value);
  }

  function unpack(value: unknown): unknown {
    if (value === null || typeof value !== 'object') return value;
    if (isArray(value)) return value.map(unpack);
    if (hasOwn(value, '$')) return unmark(value as { $: string; value: never });
    return unpackRecord(value);
  }

  function unpackRecord(record: object): unknown {
    return fromEntries(entries(record).map(([key, item]) => [key, unpack(item)]));
  }

  function unmark({ $: kind, value }: { $: string; value: never }): unknown {
    if (kind === 'undefined') return undefined;
    if (kind === 'number') return Number(value);
    if (kind === 'bigint') return BigInt(value);
    if (kind === 'date') return new Date(value);
    if (kind === 'map') return new Map(unpack(value) as [unknown, unknown][]);
    if (kind === 'set') return new Set(unpack(value) as unknown[]);
    if (kind === 'bytes') return base64.decode(value);
    if (kind === 'error') return Object.assign(new Error(value[1]), { name: value[0] });
    return unpackRecord(value);
  }

  return { encode: (value) => stringify(pack(value)), decode: (text) => unpack(parse(text)) };
}
