import type { PreferencesRoute } from '#shared/tabs/internal-documents.ts';

/** What the page's address says about the document it shows. */
export interface DocumentParameters {
  readonly 'orvanta-document'?: 'preferences' | 'agent-builder';
  readonly route?: PreferencesRoute;
  readonly section?: 'account' | 'preferences';
  readonly draft?: string;
  readonly window?: 'tab-only';
  readonly 'runtime-passive'?: '1';
}

export type { PreferencesRoute };
