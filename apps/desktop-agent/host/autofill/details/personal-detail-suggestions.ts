import {
  type PersonalDetailField,
  type PersonalDetails,
  profileFieldCatalog,
} from '#shared/autofill/personal-details-fields.ts';
import type { FormField } from '../field-request.ts';

/** A value that may go into a field. It stays with the host until the person has chosen it. */
export interface PersonalDetailSuggestion extends Pick<PersonalDetailField, 'label' | 'sensitive'> {
  readonly key: string;
  readonly group: string;
  readonly value: string;
}

const TYPES = ['text', 'email', 'tel', 'url', 'number', 'month', 'date'];
/** Purposes of fields that are the Password Manager's business, or nobody's. */
const CREDENTIALS = ['username', 'current-password', 'new-password', 'one-time-code'];

/** What fits a field, by its type and by the purpose that its site gives it. */
export function personalDetailSuggestions(
  saved: PersonalDetails,
  { type = 'text', autocomplete = '' }: Partial<Pick<FormField, 'type' | 'autocomplete'>>,
): PersonalDetailSuggestion[] {
  const token = purposeOf(autocomplete);
  const named =
    token && token !== 'url' ? profileFieldCatalog.find((field) => field.autocomplete === token) : undefined;
  if (!TYPES.includes(type) || CREDENTIALS.includes(token)) return [];
  // Other fields' values would be wrong in whatever part of a card this is.
  if (!named && token.startsWith('cc-')) return [];

  const values = withDerived(saved);
  const valueType = token === 'url' ? 'url' : type;
  function fits(field: PersonalDetailField): boolean {
    if (named || field.key === 'cardSecurityCode') return field === named;
    if (valueType === 'text') return true;
    if (valueType === 'number') return /^\d+$/.test(values[field.key]);
    return valueType === 'month' ? field.key === 'cardExpiry' : field.type === valueType;
  }
  return profileFieldCatalog
    .filter((field) => values[field.key] && fits(field))
    .map(({ key, label, group, sensitive }) => ({ key, label, group, sensitive, value: values[key] }));
}

/** The last word of the field's autocomplete attribute: those before it only say whose address or card it is. */
function purposeOf(autocomplete: string): string {
  const tokens = autocomplete.trim().toLowerCase().split(/\s+/);
  return (tokens.at(-1) === 'webauthn' ? tokens.at(-2) : tokens.at(-1)) ?? '';
}

/** Fills gaps with what follows from other fields. */
function withDerived(saved: PersonalDetails): PersonalDetails {
  const joined = (separator: string, ...parts: string[]) => parts.filter(Boolean).join(separator);
  const twoDigits = (month: string) => month.padStart(2, '0');
  const [, month = '', year = ''] = /^(\d{1,2})\/(\d{4})$/.exec(saved.cardExpiry) ?? [];
  const { cardExpiryMonth, cardExpiryYear } = saved;
  const derived: Partial<PersonalDetails> = {
    name: joined(' ', saved.givenName, saved.additionalName, saved.familyName),
    streetAddress: joined('\n', saved.addressLine1, saved.addressLine2, saved.addressLine3),
    addressLine1: saved.streetAddress.split('\n')[0] ?? '',
    cardExpiryMonth: month && twoDigits(month),
    cardExpiryYear: year,
    cardExpiry: cardExpiryMonth && cardExpiryYear && `${twoDigits(cardExpiryMonth)}/${cardExpiryYear}`,
  };
  const gaps = Object.entries(derived).filter(([key]) => !saved[key as keyof PersonalDetails]);
  return { ...saved, ...Object.fromEntries(gaps) };
}
