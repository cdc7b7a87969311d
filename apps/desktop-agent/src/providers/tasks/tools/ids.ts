// The ids in the arguments of a call, whatever the app calls them.
import { isFilledText, isRecord } from '#shared/checks.ts';
import { argumentLabel } from '../../../turns/approvals/shown-arguments.ts';

const MOST_IDS = 100;
/** How a member is called that holds an id. */
export const ID = /(?:^| )(?:[gu]?u?id|key|number|no|nr|ref|reference)s?$/i;
/**
 * What looks like an id, as "k2" in `car`: other words and numbers, and times, may be an id only by chance.
 */
export const LOOKS_LIKE_ID = /^(?!\d{4}-\d\d-)(?=.*\d)(?=.*[a-z])[\w.:-]{2,60}$/i;
/** A long number such as an order's, also "2026-119", but no date. A shorter one is often an amount. */
const LONG_NUMBER = /^(?!\d{4}\D\d\d?\D\d\d?$|\d\d?\D\d\d?\D\d{4}$)(?=.*\d{4})\d+(?:[-/]\d+)*$/;
export const ID_WORD = '(?:id|key|uuid|number|no|nr|ref|reference)';
/** Members in which a record has its own id. */
export const OWN_IDS = ['id', 'key', 'uuid', 'number', 'ref', 'reference'];

export type Id = readonly [id: unknown, member: string];

export function idsIn(body: unknown): Id[] {
  const ids: Id[] = [];
  mapIds(body, (...id) => ids.push(id));
  return ids.slice(0, MOST_IDS);
}

/** Changes every id in the arguments, also in the records of a call that changes several at once. */
export function mapIds(
  value: unknown,
  change: (id: unknown, member: string) => unknown,
  member = '',
): unknown {
  if (Array.isArray(value)) return value.map((one) => mapIds(one, change, member));
  if (isRecord(value)) {
    return Object.fromEntries(Object.entries(value).map(([name, one]) => [name, mapIds(one, change, name)]));
  }
  const isId = isIdMember(member) || (isFilledText(value) && LOOKS_LIKE_ID.test(value));
  return isId || LONG_NUMBER.test(String(value)) ? change(value, member) : value;
}

export const isIdMember = (member: string) => ID.test(argumentLabel(member));

export const isSame = (value: unknown, id: unknown) =>
  ['string', 'number'].includes(typeof value) && value !== '' && String(value) === String(id);
