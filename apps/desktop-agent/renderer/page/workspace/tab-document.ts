/*
 * Describes what a tab shows by three values: the kind of document, who owns the browser document,
 * and which surface to return to. createTabDocument turns loose fields into a checked, frozen
 * record, and the other functions build on it, once from a surface committed by the host and once
 * from a workspace snapshot. Nothing here keeps state.
 */
import { isOneOf } from '#shared/checks.ts';
import type {
  BrowserDocumentOwner,
  CommittedSurface,
  TabDocument,
  TabDocumentKind,
  WorkspacePresentation,
  WorkspaceSnapshot,
} from '../../contracts/globals/workspace-state.ts';

export const HOME_TAB_ID = '__orvanta_home__';
export const HOME_ADDRESS = 'orvanta://home';

export const TAB_DOCUMENT_KINDS = Object.freeze({
  HOME: 'home',
  INTERNAL: 'internal',
  TASK: 'task',
  WEB: 'web',
  WORKSPACE: 'workspace',
} satisfies Record<string, TabDocumentKind>);

export const BROWSER_DOCUMENT_OWNERS = Object.freeze({
  NONE: 'none',
  DIRECT: 'direct',
  TASK: 'task',
} satisfies Record<string, BrowserDocumentOwner>);

const KINDS = Object.values(TAB_DOCUMENT_KINDS);
const OWNERS = Object.values(BROWSER_DOCUMENT_OWNERS);
const RETURN_SURFACES = ['home', 'task'] as const;

/**
 * Takes unknown values: whatever is not among the choices becomes '', 'none' or 'home', so callers
 * can pass a whole surface or snapshot.
 */
export function createTabDocument(fields: Partial<Record<keyof TabDocument, unknown>> = {}): TabDocument {
  return Object.freeze({
    documentKind: choiceOr(KINDS, fields.documentKind, ''),
    browserDocumentOwner: choiceOr(OWNERS, fields.browserDocumentOwner, 'none'),
    browserReturnSurface: choiceOr(RETURN_SURFACES, fields.browserReturnSurface, 'home'),
  });
}

/**
 * Compares field by field, because every call of createTabDocument gives a new object.
 */
export function isSameTabDocument(one: TabDocument, other: TabDocument): boolean {
  return (
    one.documentKind === other.documentKind &&
    one.browserDocumentOwner === other.browserDocumentOwner &&
    one.browserReturnSurface === other.browserReturnSurface
  );
}

/** What a surface that the host has put on screen makes of its tab; null when it names no document. */
export function committedTabDocument(surface: CommittedSurface): TabDocument | null {
  const { documentKind } = createTabDocument(surface);
  if (!surface.committedTabId || !documentKind) return null;
  // A task with a native page gives the owner 'task' and the return surface 'task'; a web page
  // gives 'direct' and 'home'. Without a native page the owner is 'none', whatever the kind.
  return createTabDocument({
    documentKind,
    browserDocumentOwner: surface.nativePageId ? ownerOfNativePage(documentKind) : 'none',
    browserReturnSurface: documentKind === 'task' ? 'task' : 'home',
  });
}

export function workspacePresentation(snapshot?: Partial<WorkspaceSnapshot> | null): WorkspacePresentation {
  const { browserDocumentOwner, browserReturnSurface } = createTabDocument(snapshot ?? {});
  // Read from the selected tab's own field. A web tab hides the main surface if its browser
  // document is direct, but not if a task owns it. Without a snapshot nothing is hidden.
  const kind = snapshot?.selectedTabDocumentKind;
  return Object.freeze({
    browserDocumentOwner,
    browserReturnSurface,
    taskOwnsBrowserDocument: browserDocumentOwner === 'task',
    directBrowserOwnsDocument: browserDocumentOwner === 'direct',
    taskRestorePending: snapshot?.taskRestorePending === true,
    mainSurfaceHidden: browserDocumentOwner !== 'task' && (kind === 'internal' || kind === 'web'),
  });
}

/**
 * The const type parameters keep the literal types, so the result is the union of the choices and
 * the fallback instead of string.
 */
export function choiceOr<const Choice extends string, const Fallback extends string>(
  choices: readonly Choice[],
  value: unknown,
  fallback: Fallback,
): Choice | Fallback {
  return isOneOf(value, choices) ? value : fallback;
}

function ownerOfNativePage(kind: TabDocumentKind): BrowserDocumentOwner {
  if (kind === 'task') return 'task';
  return kind === 'web' ? 'direct' : 'none';
}

/** "1 tab", "2 tabs". */
export function tabCount(count: number): string {
  return `${count} ${count === 1 ? 'tab' : 'tabs'}`;
}
