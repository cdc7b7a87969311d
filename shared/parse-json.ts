/** What a JSON text holds. Undefined for a text that is no JSON, which no JSON text ever gives. */
export function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
}

/**
 * The same as `parseJson`, but whole numbers that JavaScript would round come as their digits: the id of one thing must
 * not become another's.
 */
export function parseJsonExactly(text: string): unknown {
  try {
    return JSON.parse(text, (_, value, { source = '' }) =>
      typeof value === 'number' && !Number.isSafeInteger(value) && /^-?\d+$/.test(source) ? source : value,
    );
  } catch {
    return undefined;
  }
}

/** A JSON text with the texts that `changed`, a copy of what it holds, has in their places. All else stays as it is written. */
export function withTextsOf(changed: unknown, text: string): string {
  const within: { readonly members: object; name: string | number }[] = [];
  const here = (): unknown => {
    const place = within.at(-1);
    return place ? Reflect.get(place.members, place.name) : changed;
  };
  return text.replace(/"(?:[^"\\]|\\.)*"(\s*:)?|[{}[\],]/g, (sign, colon?: string) => {
    const place = within.at(-1);
    if (sign === '{' || sign === '[') within.push({ members: membersAt(here()), name: 0 });
    else if (sign === '}' || sign === ']') within.pop();
    else if (colon && place) place.name = JSON.parse(sign.slice(0, -colon.length));
    else if (sign !== ',') {
      const own = here();
      return typeof own === 'string' && own !== JSON.parse(sign) ? JSON.stringify(own) : sign;
    } else if (typeof place?.name === 'number') place.name += 1;
    return sign;
  });
}

/**
 * The members of a record or list, none of anything else. Of a member that is told twice only the last counts, which
 * may be a mere text.
 */
const membersAt = (value: unknown): object => (typeof value === 'object' && value) || {};
