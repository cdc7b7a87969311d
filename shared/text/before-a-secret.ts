/** How long words end. A secret has digits or both cases, so hardly one of them ends like this after letters alone. */
const ENDINGS =
  'able|ably|als?|ances?|ates?|ators?|ed|ences?|ents?|headers?|ible|ics?|ies|ing|ions?|ity|ives?|ly|ness|ship|tures?';

/**
 * Part of a pattern: what may stand between the name of a secret and its value, be it a colon, an equals sign, "is" or
 * nothing. Except after a sign, a long word isn't taken for a value: people also ask about "API key authentication".
 */
export const BEFORE_A_SECRET = String.raw`\b\s*(?:[:=]\s*|(?:is\b\s*)?(?![a-z]{1,30}(?:-[a-z]{1,30})?(?:${ENDINGS})(?![\w=+/-]|\.\w)))`;

// Pages and the runtime mask the same. The full stop behind a secret is the sentence's.

export const GITHUB_ACCESS_KEY = new RegExp(
  String.raw`\bgithub\s+access\s+key${BEFORE_A_SECRET}[\w.=-]{11,}[\w=-]`,
  'gi',
);

/** The words that name a secret, then the secret, which may be base64. */
export const LABELLED_SECRET = new RegExp(
  String.raw`\b((?:bearer|access|api)\s+(?:key|token))${BEFORE_A_SECRET}([\w.=+~-][\w.=+/~-]{10,}[\w=+/~-])`,
  'gi',
);

/** Everything up to the credential, then the credential. */
export const JIRA_CREDENTIAL = new RegExp(
  String.raw`((?:jira|atlassian)\s+(?:api\s+)?(?:key|token)${BEFORE_A_SECRET})([\w=-]{20,})`,
  'gi',
);
