import { OTHER_THING } from '../secrets/spoken-secrets.ts';

/**
 * Whether what was typed into a field is as long as a card's number, and the field isn't called something else, such as
 * "Order number". Whatever it is called, a number with a card's check digit is known as one elsewhere.
 */
export const mayBeCardNumber = (value: string, label = ''): boolean =>
  /^\d{13,19}$/.test(value.replace(/[\s-]/g, '')) && !OTHER_THING.test(label);
