export interface HomeFeedbackHandlers {
  readonly onInvite?: () => void;
}

export interface HomeFeedbackFeature {
  configure(handlers: HomeFeedbackHandlers): void;
}
