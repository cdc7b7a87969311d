import type { ApiRequest } from '../globals/api.ts';

/** Whether the page counts as private; such a page reports nothing. */
export interface PrivacySwitch {
  subscribe(listener: () => void): () => void;
  snapshot(): { readonly enabled: boolean };
  set(value: unknown): boolean;
  toggle(): boolean;
  isEnabled(): boolean;
}

export interface HomeActivitySources {
  readonly apiRequest: ApiRequest;
  readonly window?: Window;
  readonly document?: Document;
  readonly privacy?: Pick<PrivacySwitch, 'subscribe' | 'isEnabled'>;
}

export interface HomeActivityFeature {
  /** Tells the service at most once a day that Home was in use; gives the function that stops it. */
  start(sources: HomeActivitySources): () => void;
}
