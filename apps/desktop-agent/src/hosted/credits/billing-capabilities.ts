/** What credits are reserved for. The prices are the hosted service's. */
export type BillingCapability =
  | 'basic_ask'
  | 'live_search'
  | 'connected_app'
  | 'voice_dictation'
  | 'paid_workflow'
  | 'saved_workflow'
  | ImageCapability
  | 'agent.orvanta.job_search'
  | 'agent.orvanta.meeting_note_taker';

export type ImageCapability = (typeof IMAGE_CAPABILITIES)[number];

/** The service chooses between them for each picture. */
export const IMAGE_CAPABILITIES = Object.freeze([
  'image_generation_standard',
  'image_generation_large',
] as const);
