import {
  indentationOf,
  isFieldRole,
  parseSnapshotLine,
  type SnapshotNode,
} from '../session/snapshot-text.ts';
import type { FieldState } from '../targets/field-state.ts';

/** How much of a page one decision is shown: characters of its text, and bytes of its fields as JSON. */
export const LONGEST_PAGE_TEXT = 65_000;
export const LARGEST_FIELD_STATE = 48_000;

/** A snapshot cut down to its controls and landmarks, which stay few on a page whose text is endless. */
export interface ControlInventory {
  readonly snapshot: string;
  readonly scope: 'controls';
  /** It fits a decision, and the value of every field in it is known. */
  readonly complete: boolean;
  readonly fields: FieldState;
}

/** What stands under these tells how an action came out. */
const TELLING_ROLES = new Set(['heading', 'alert', 'status']);
const OTHER_KEPT_ROLES = new Set(
  `button link option menuitem menuitemcheckbox menuitemradio tab switch treeitem dialog alertdialog form navigation
  main menu listbox tablist`.split(/\s+/),
);

export function browserProcedureObservation(snapshot: string, fieldState: FieldState = []): ControlInventory {
  const lines: string[] = [];
  const nodes: SnapshotNode[] = [];
  let tellingDepth = Number.POSITIVE_INFINITY;
  for (const line of snapshot.split('\n')) {
    const node = parseSnapshotLine(line);
    const depth = indentationOf(line);
    if (node && depth <= tellingDepth) {
      tellingDepth = TELLING_ROLES.has(node.role) ? depth : Number.POSITIVE_INFINITY;
    }
    const isControl = node && (isFieldRole(node.role) || OTHER_KEPT_ROLES.has(node.role));
    if (!isControl && !Number.isFinite(tellingDepth)) continue;
    lines.push(line);
    if (node) nodes.push(node);
  }

  const references = new Set(nodes.map(({ reference }) => reference));
  const fields = fieldState.filter(({ target }) => references.has(target));
  const known = new Set(fields.map(({ target }) => target));
  // A widget may keep its state in a native input without a size, which gets no reference.
  const isKnown = ({ role, reference }: SnapshotNode) =>
    reference ? known.has(reference) : role === 'checkbox' || role === 'radio';
  const text = lines.join('\n');
  const complete =
    nodes.filter(({ role }) => isFieldRole(role)).every(isKnown) &&
    text.length <= LONGEST_PAGE_TEXT &&
    Buffer.byteLength(JSON.stringify(fields)) <= LARGEST_FIELD_STATE;
  return { snapshot: text, scope: 'controls', complete, fields };
}
