// What the hosted service is asked about an overlay that may be a consent prompt, and what it says.

/** What a control of a consent prompt does. */
export const CONSENT_EFFECTS = [
  'declines',
  'dismisses',
  'accepts',
  'opens_settings',
  'policy_link',
  'optional_category',
  'required_category',
  'saves_choices',
  'cancels',
  'other',
] as const;

export type ConsentEffect = (typeof CONSENT_EFFECTS)[number];

export interface ConsentQuestion {
  readonly dialogText: string;
  readonly controls: readonly ConsentControl[];
}

export interface ConsentControl {
  readonly id: string;
  readonly role: string;
  readonly text: string;
  /** For a control without a text: what its icon or its name in the code tells. */
  readonly hint?: string;
  /** Only of a switch. */
  readonly state?: 'on' | 'off' | 'locked';
}

export interface PromptVerdict {
  readonly isConsentPrompt: boolean;
  /** One for each control that was asked about; empty for what is no consent prompt. */
  readonly controls: readonly { readonly id: string; readonly effect: ConsentEffect }[];
}
