import { hasRepeats, isOneOf, isRecord, type JsonRecord } from '../../checks.ts';
import {
  distinct,
  filledText,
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

/** As many site rules and trusted sites as the cookie settings keep. */
const MOST_SITE_RULES = 500;

const isHost = text(253);

export const isCookieSiteList = having({
  policy: filledText(2000),
  sites: distinct(
    'id',
    list(record({ id: text(100, 1), host: text(253, 1), title: optional(text(300)) }), 20, 1),
  ),
});

export const isConsentDialog = having({
  dialogText: text(2000),
  controls: distinct(
    'id',
    list(
      record({
        id: text(100, 1),
        role: text(40),
        text: text(200),
        state: optional(oneOf('on', 'off', 'locked')),
        hint: optional(text(120)),
      }),
      30,
      1,
    ),
  ),
});

const isSiteRules: Shape = (value) => {
  if (!isRecord(value)) return false;
  const rules = Object.entries(value);
  return (
    rules.length <= MOST_SITE_RULES &&
    rules.every(([host, answer]) => isHost(host) && isOneOf(answer, ['approve', 'reject']))
  );
};

export const isCookieInstruction = having({
  message: filledText(2000),
  current: record({
    enabled: flag,
    answer: oneOf('off', 'approve', 'reject'),
    blockCookies: flag,
    policy: text(2000),
    siteRules: isSiteRules,
    allowedSites: list(isHost, MOST_SITE_RULES),
  }),
});

/** How a cookie is built, never what it holds. */
const isCookieTrait = record({
  name: text(),
  persistence: oneOf('session', 'persistent'),
  lifetimeDays: optional(whole(3650)),
  httpOnly: optional(flag),
  secure: optional(flag),
  bytes: optional(whole(4096)),
});

const isCookieNaming = record({
  site: text(253, 1),
  names: list(text(120, 1), 40, 1),
  traits: optional(list(isCookieTrait, 40)),
});

export function isCookieRoleQuestion(facts: unknown): boolean {
  if (!isCookieNaming(facts)) return false;
  const { names, traits = [] } = facts as { names: string[]; traits?: JsonRecord[] };
  return !hasRepeats(names) && traits.every(({ name }) => isOneOf(name, names));
}
