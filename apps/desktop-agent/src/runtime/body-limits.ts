/** Bytes a route reads when it names no limit of its own. */
export const DEFAULT_BODY_LIMIT = 1024 * 1024;
export const VOICE_BODY_LIMIT = 18 * 1024 * 1024;
export const CHAT_ATTACHMENT_BODY_LIMIT = 12 * 1024 * 1024;
export const FEEDBACK_BODY_LIMIT = 18 * 1024 * 1024;
