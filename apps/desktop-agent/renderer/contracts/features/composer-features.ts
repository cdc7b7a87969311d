import type { PendingFeature } from './pending-feature.ts';

/** Where a person types: the Home and follow-up composers and the list of tasks beside them. */
export interface ComposerFeatures {
  taskStarter: PendingFeature;
  taskComposer: PendingFeature;
  composerLayout: PendingFeature;
  composerAddMenu: PendingFeature;
  composerAutocomplete: PendingFeature;
  composerAutocompleteFeature: PendingFeature;
  composerWriting: PendingFeature;
  chatAttachments: PendingFeature;
  taskSwitcher: PendingFeature;
  taskSwitcherChrome: PendingFeature;
  taskSwitcherFeature: PendingFeature;
}
