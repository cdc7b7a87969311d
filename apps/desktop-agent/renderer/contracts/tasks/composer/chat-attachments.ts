export interface AttachmentItem {
  readonly id: string;
  readonly filename: string;
  readonly mimeType: string;
  readonly size: number;
  /** Percent of the file that is read. */
  readonly progress: number;
  /** Empty until the file is read. */
  readonly dataUrl: string;
}

/** An attachment as it is sent with a message. */
export type ChatAttachment = Pick<AttachmentItem, 'filename' | 'mimeType' | 'size' | 'dataUrl'>;

/** An unsent text with its files, as the page that holds it has them. */
export type WithAttachments<Unsent> = Unsent & { readonly attachments?: readonly ChatAttachment[] };

export interface AttachmentState {
  readonly attachments: readonly AttachmentItem[];
  /** Text for the user; empty when all is well. */
  readonly error: string;
}

export interface AttachmentPresentation extends Partial<Pick<AttachmentState, 'attachments' | 'error'>> {
  readonly onRemove?: (id: string) => void;
}

/** The attachments of the message being written, whichever composer it is written in. */
export interface ChatAttachmentsFeature {
  subscribe(listener: () => void): () => void;
  snapshot(): AttachmentState;
  configure(options: { readonly onChange?: (state: AttachmentState) => void }): void;
  /** Opens the file chooser; the composer gets the focus back afterwards. */
  openPicker(composer?: HTMLElement | null): void;
  /** Checks and adds files; gives the number accepted. */
  select(files: Iterable<File>): number;
  /** Adds files that the user chose or dropped, once the limits are known. */
  pick(files: Iterable<File>): Promise<void>;
  /**
   * Puts those of a message that is back before what is attached now. Without a conversation the one on screen is
   * meant.
   */
  putBack(files: readonly ChatAttachment[], conversation?: string): void;
  remove(id: string): void;
  /** Shows exactly these. With a handler of its own, removal is left to it. */
  replace(attachments?: readonly AttachmentItem[], error?: string, onRemove?: (id: string) => void): void;
  render(presentation: AttachmentPresentation): void;
  /** With what `resolve` gave, only that goes: what was added since belongs to the next message. */
  clear(sent?: readonly ChatAttachment[]): void;
  setError(text: string): void;
  /** Without a conversation the one on screen is meant. */
  hasAttachments(conversation?: string): boolean;
  count(): number;
  /** Those of a conversation's unsent message, as far as they are read. */
  files(conversation: string): readonly ChatAttachment[];
  /** What to send once everything is read; null when something about it must be settled first. */
  resolve(): Promise<readonly ChatAttachment[] | null>;
  /** Turns to the unsent message of another conversation, with the files that it had when it was left. */
  showConversation(id: string): void;
  /** Gives a conversation without files those of another one that is over. */
  handOver(from: string, to: string): void;
  /** Lets go of the files of a conversation that is over. */
  forget(conversation: string): void;
}
