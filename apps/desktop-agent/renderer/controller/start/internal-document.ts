import { type PreferencesDestination, preferencesDestination } from '#shared/tabs/internal-documents.ts';

/** Whether this page is one of the documents that show preferences, instead of a window's workspace, and which. */
export interface InternalDocument extends PreferencesDestination {
  readonly kind: '' | 'preferences' | 'agent-builder';
  readonly isInternal: boolean;
  readonly draft: string;
}

export function readInternalDocument(search: string): InternalDocument {
  const parameters = new URLSearchParams(search);
  const named = parameters.get('orvanta-document');
  const kind = named === 'preferences' || named === 'agent-builder' ? named : '';
  return Object.freeze({
    kind,
    isInternal: kind !== '',
    ...preferencesDestination(parameters.get('route'), parameters.get('section')),
    draft: parameters.get('draft') ?? '',
  });
}
