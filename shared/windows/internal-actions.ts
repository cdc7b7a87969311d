// What an internal document may ask of the window around it, and what that window's page is told of it.
import type { JsonRecord } from '../checks.ts';
import type { PageListEntry, TabState } from '../tabs/pages.ts';

export interface OpenUrlOptions {
  readonly reuseExactUrl?: boolean;
  readonly refreshExistingPage?: boolean;
}

export type InternalAction =
  | { readonly type: 'browser-import-context' | 'open-guided-tour' | 'open-meeting-notes' }
  | { readonly type: 'import-browser-tab'; readonly url: string; readonly title?: string }
  | { readonly type: 'set-task-feedback-context'; readonly description: string }
  | { readonly type: 'navigate-internal'; readonly url: string }
  | {
      readonly type: 'open-url';
      readonly url: string;
      readonly title?: string;
      readonly options?: OpenUrlOptions;
    }
  | { readonly type: 'open-urls'; readonly urls: readonly string[] }
  | { readonly type: 'copy-agent-link'; readonly agentId: string }
  | { readonly type: 'run-workflow'; readonly workflowId: string }
  | { readonly type: 'resume-workflow-run'; readonly runId: string }
  | { readonly type: 'record-workflow' }
  | { readonly type: 'connect-app'; readonly provider: string }
  | {
      readonly type: 'launch-agent';
      readonly agentId: string;
      readonly action?: string;
      readonly taskId?: string;
    }
  | {
      readonly type: 'start-task';
      readonly command: string;
      readonly contextUrl?: string;
      readonly options?: JsonRecord;
    }
  | { readonly type: 'open-task-history'; readonly taskId: string; readonly options?: JsonRecord };

export interface InternalActionResult {
  readonly ok: boolean;
  /** `browser-import-context`: the space of the caller's tab, and the tabs of its window. */
  readonly spaceId?: string | null;
  readonly pages?: readonly PageListEntry[];
  /** `import-browser-tab`: the new tab. */
  readonly page?: TabState;
  /** `open-urls`: how many were web addresses. */
  readonly count?: number;
  /** `copy-agent-link`: what was copied. */
  readonly url?: string;
}

/** An action that the host has checked and that the window's page carries out. */
export type InternalDocumentAction =
  | { readonly type: 'open-guided-tour' | 'open-meeting-notes' }
  | {
      readonly type: 'navigate-internal';
      /** The document changes its route itself, in the tab that it has. */
      readonly inPlace: boolean;
      readonly kind: string;
      readonly route?: string | undefined;
      readonly section?: string | undefined;
      readonly draftId?: string | undefined;
      readonly url: string;
      readonly title: string;
    }
  | {
      readonly type: 'run-workflow';
      readonly workflowId: string;
      /** The document's tab; empty for the window's own page. */
      readonly pageId: string;
    }
  | Required<
      Extract<
        InternalAction,
        {
          type:
            | 'open-url'
            | 'open-urls'
            | 'resume-workflow-run'
            | 'record-workflow'
            | 'connect-app'
            | 'launch-agent'
            | 'start-task'
            | 'open-task-history';
        }
      >
    >;
