// The personal details that a profile can keep: their one list, for the host and for the pages that edit them.

type Group =
  'Contact' | 'Profiles' | 'Addresses' | 'Payments' | 'Identity documents' | 'Vehicles' | 'Travel and orders';

type FieldType = 'email' | 'tel' | 'url' | 'date';

export interface PersonalDetailField {
  readonly key: PersonalDetailKey;
  readonly label: string;
  readonly group: Group;
  /** The standard name by which websites ask for it. Empty where there is none. */
  readonly autocomplete: string;
  /** Plain text where it is missing. */
  readonly type: FieldType | undefined;
  /** Stored encrypted, and filled in only after the owner of the device has confirmed it. */
  readonly sensitive: boolean;
}

/** Key, label, group, standard name and type, in the order in which they are offered. */
const ROWS = [
  ['name', 'Full name', 'Contact', 'name'],
  ['givenName', 'First name', 'Contact', 'given-name'],
  ['familyName', 'Last name', 'Contact', 'family-name'],
  ['email', 'Email', 'Contact', 'email', 'email'],
  ['phone', 'Phone', 'Contact', 'tel', 'tel'],
  ['organization', 'Company', 'Contact', 'organization'],
  ['linkedin', 'LinkedIn profile', 'Profiles', '', 'url'],
  ['website', 'Website', 'Profiles', 'url', 'url'],
  ['streetAddress', 'Street address', 'Addresses', 'street-address'],
  ['city', 'City', 'Addresses', 'address-level2'],
  ['region', 'State or region', 'Addresses', 'address-level1'],
  ['postalCode', 'Postal code', 'Addresses', 'postal-code'],
  ['country', 'Country', 'Addresses', 'country-name'],
  ['honorificPrefix', 'Title', 'Contact', 'honorific-prefix'],
  ['additionalName', 'Middle name', 'Contact', 'additional-name'],
  ['honorificSuffix', 'Name suffix', 'Contact', 'honorific-suffix'],
  ['organizationTitle', 'Job title', 'Contact', 'organization-title'],
  ['phoneCountryCode', 'Phone country code', 'Contact', 'tel-country-code', 'tel'],
  ['phoneNational', 'National phone number', 'Contact', 'tel-national', 'tel'],
  ['phoneExtension', 'Phone extension', 'Contact', 'tel-extension', 'tel'],
  ['addressLine1', 'Address line 1', 'Addresses', 'address-line1'],
  ['addressLine2', 'Address line 2', 'Addresses', 'address-line2'],
  ['addressLine3', 'Address line 3', 'Addresses', 'address-line3'],
  ['district', 'District', 'Addresses', 'address-level3'],
  ['locality', 'Locality', 'Addresses', 'address-level4'],
  ['countryCode', 'Country code', 'Addresses', 'country'],
  ['cardName', 'Name on card', 'Payments', 'cc-name'],
  ['cardGivenName', 'Cardholder first name', 'Payments', 'cc-given-name'],
  ['cardFamilyName', 'Cardholder last name', 'Payments', 'cc-family-name'],
  ['cardNumber', 'Card number', 'Payments', 'cc-number'],
  ['cardSecurityCode', 'Card security code', 'Payments', 'cc-csc'],
  ['cardExpiry', 'Card expiration (MM/YYYY)', 'Payments', 'cc-exp'],
  ['cardExpiryMonth', 'Card expiration month', 'Payments', 'cc-exp-month'],
  ['cardExpiryYear', 'Card expiration year', 'Payments', 'cc-exp-year'],
  ['cardType', 'Card network', 'Payments', 'cc-type'],
  ['passportNumber', 'Passport number', 'Identity documents'],
  ['passportCountry', 'Passport issuing country', 'Identity documents'],
  ['passportExpiry', 'Passport expiration date', 'Identity documents', '', 'date'],
  ['licenseNumber', 'Driver’s license number', 'Identity documents'],
  ['licenseRegion', 'Driver’s license issuing region', 'Identity documents'],
  ['licenseExpiry', 'Driver’s license expiration date', 'Identity documents', '', 'date'],
  ['nationalId', 'National identity number', 'Identity documents'],
  ['knownTravelerNumber', 'Known Traveler Number', 'Identity documents'],
  ['redressNumber', 'Redress number', 'Identity documents'],
  ['vehiclePlate', 'Vehicle license plate', 'Vehicles'],
  ['vehicleVin', 'Vehicle identification number (VIN)', 'Vehicles'],
  ['vehicleMake', 'Vehicle make', 'Vehicles'],
  ['vehicleModel', 'Vehicle model', 'Vehicles'],
  ['vehicleYear', 'Vehicle year', 'Vehicles'],
  ['loyaltyNumber', 'Loyalty / frequent flyer number', 'Travel and orders'],
  ['flightNumber', 'Flight number', 'Travel and orders'],
  ['flightConfirmation', 'Flight confirmation code', 'Travel and orders'],
  ['ticketNumber', 'Ticket number', 'Travel and orders'],
  ['orderId', 'Order ID', 'Travel and orders'],
  ['trackingNumber', 'Tracking number', 'Travel and orders'],
  ['birthDate', 'Date of birth', 'Identity documents', 'bday', 'date'],
  ['iban', 'IBAN', 'Payments'],
] as const satisfies readonly (readonly [string, string, Group, string?, FieldType?])[];

export type PersonalDetailKey = (typeof ROWS)[number][0];

/** What the person has saved for forms, by field; the empty text for what is not saved. */
export type PersonalDetails = Readonly<Record<PersonalDetailKey, string>>;

const OPEN_GROUPS: readonly Group[] = ['Contact', 'Profiles', 'Addresses'];

export const profileFieldCatalog: readonly PersonalDetailField[] = ROWS.map(
  ([key, label, group, autocomplete = '', type = undefined]) =>
    Object.freeze({ key, label, group, autocomplete, type, sensitive: !OPEN_GROUPS.includes(group) }),
);

/** A record with a value for every field. */
export function personalDetailsOf(read: (field: PersonalDetailField) => string): PersonalDetails {
  return Object.fromEntries(profileFieldCatalog.map((field) => [field.key, read(field)])) as PersonalDetails;
}
