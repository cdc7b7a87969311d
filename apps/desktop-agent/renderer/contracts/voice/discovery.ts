/** A card that offers the voice assistant once. */
export interface VoiceDiscoveryFeature {
  createVoiceEducationController(options: { openAssistant(): Promise<unknown> }): {
    /** False when the person has answered it before. */
    initialize(): boolean;
    /** The person speaks to the product already. */
    markUsed(): void;
  };
  setGuidanceAllowed(isAllowed: boolean): void;
}
