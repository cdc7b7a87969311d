/** Meeting notes. */
export interface MeetingsContract {
  features: {
    meetingNotes: {
      /** Shows the notes, and from where they are started. */
      open(): Promise<void>;
      close(): void;
      /** Offers notes once the person is in the call that this page shows. */
      schedulePermissionPrompt(page: {
        readonly id?: string;
        readonly url?: string;
        readonly incognito?: boolean;
      }): void;
    };
  };
}
