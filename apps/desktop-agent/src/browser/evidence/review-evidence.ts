import type { ToolArguments } from '#shared/browser/tool-arguments.ts';
import { membersOf, type Unread } from '#shared/checks.ts';
import { parseJson } from '#shared/parse-json.ts';

const REVIEWED_WHOLE = 18_000;
const WARNING = /^\s*- (?:alert|alertdialog|dialog|status)\b/;

/**
 * What the reviewer of a read or a navigation needs of a very long page: its head, its alerts and dialogs, and what
 * stands around the target. Null when the page is to be reviewed whole.
 */
export function browserReviewEvidence(
  snapshot: string,
  proposal: { readonly status: string; readonly effect: string; readonly arguments: string },
): { readonly snapshot: string; readonly scope: 'targeted_read_review' } | null {
  const onlyLooks = proposal.status === 'action' && ['read', 'navigate'].includes(proposal.effect);
  if (!onlyLooks || snapshot.length <= REVIEWED_WHOLE) return null;
  const { target, text } = membersOf(parseJson(proposal.arguments) as Unread<ToolArguments>);
  const anchor =
    typeof target === 'string' ? `[ref=${target}]` : typeof text === 'string' && text.length >= 4 && text;
  const at = anchor ? snapshot.indexOf(anchor) : -1;
  if (at < 0) return null;

  const lines = snapshot.split('\n');
  const warnings = lines.flatMap((line, index) =>
    WARNING.test(line) ? [lines.slice(index, index + 5)] : [],
  );
  const parts = [
    snapshot.slice(0, 1200),
    '### Page-wide alerts and dialogs',
    warnings.slice(0, 24).flat().join('\n').slice(0, 2500),
    '### Current action target and surrounding evidence',
    snapshot.slice(Math.max(0, at - 7000), at + 9000),
    '[Other page content omitted from this read-only action review.]',
  ];
  return { snapshot: parts.join('\n'), scope: 'targeted_read_review' };
}
