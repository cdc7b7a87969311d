const ATTACHED =
  /(?<!\p{L})(?:attached|attachments?|enclosed|im anhang|anbei|angehängt|beigefügt|ci-joint\p{L}*|pièces? jointes?|adjunt[oa]s?|in allegato|allegat[oi])(?!\p{L})/iu;

/** Whether a letter says that a file comes with it: "Please find attached …", "Im Anhang findest du …" */
export const tellsOfAttachment = (letter: string): boolean => ATTACHED.test(letter);
