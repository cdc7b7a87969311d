import type { RendererFeatures } from './features.ts';

/** Features whose page global bears another name. */
export const RENAMED_GLOBALS = {
  calendar: 'OrvanCalendarFeature',
  music: 'OrvanMediaFeature',
  orvanDialog: 'OrvanDialogFeature',
  voiceDiscovery: 'OrvanVoiceEducation',
  voiceMode: 'OrvanVoiceModeFeature',
} as const;

/** Every feature is also a page global: `auditLog` is `OrvanAuditLog`. */
export type FeatureGlobals = {
  readonly [Name in keyof RendererFeatures as FeatureGlobalName<Name>]: RendererFeatures[Name];
};

type FeatureGlobalName<Name extends keyof RendererFeatures> = Name extends keyof typeof RENAMED_GLOBALS
  ? (typeof RENAMED_GLOBALS)[Name]
  : `Orvan${Capitalize<Name>}`;
