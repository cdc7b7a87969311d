import { matches } from '../../checks.ts';
import {
  distinct,
  flag,
  having,
  list,
  oneOf,
  optional,
  record,
  type Shape,
  text,
  whole,
} from '../../shapes.ts';

const isDayKey: Shape = (value) => matches(value, /^\d{4}-\d{2}-\d{2}$/);

const isSpaceShare = record({ id: text(120, 1), ms: whole(), previousMs: whole() });

const isSite = record({
  site: text(253),
  ms: whole(),
  previousMs: whole(),
  spaces: optional(list(isSpaceShare, 50)),
});

const isSpace = record({ id: optional(text(120, 1)), space: text(120), ms: whole() });

export const isBrowsingTimeQuestion = having({
  message: text(4000),
  goal: text(1000),
  browsingTime: record({
    range: oneOf('today', 'yesterday', 'week', 'last_week', 'month', 'last_month'),
    from: isDayKey,
    to: isDayKey,
    trackingEnabled: flag,
    totalMs: whole(),
    previousTotalMs: whole(),
    sites: distinct('site', list(isSite, 500)),
    siteCount: whole(),
    previousOnlySiteCount: optional(whole()),
    spaces: distinct('id', list(isSpace, 50)),
    days: list(record({ day: isDayKey, ms: whole() }), 62),
  }),
});
