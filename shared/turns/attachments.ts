/** A file the user attaches to a message, as the UI sends it. */
export interface ChatAttachment {
  filename: string;
  mimeType: string;
  /** Size in bytes of the file behind the data URL. */
  size: number;
  dataUrl: string;
}

/** An attached file once the runtime has read it: images stay images, documents become text. */
export type PreparedChatAttachment =
  | { filename: string; mimeType: string; imageDataUrl: string }
  | { filename: string; mimeType: string; text: string };
