/** Said to a card, these words want nothing else than what it shows. */
const YES =
  /^(?:(?:yes|yeah|yep|ok|okay|sure|fine|please|do|go|ahead|send|submit|approved?|confirm|order|book|buy|save|create|write|add|for|good|great|perfect|sounds|looks|it|that|this|now|passt|speicher[en]?|speichern|ja|gerne|bitte|mach|das|es|oui|sí|si|claro|vale|will\s+do)(?:[\s.,!]+|$))+$/i;

/** Whether a message says nothing but yes: "Yes, send it", "OK". */
export const isPlainYes = (message: string): boolean => YES.test(message);
