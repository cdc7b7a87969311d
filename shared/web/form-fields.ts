/** What a candidate's profile can answer. */
export const CANDIDATE_FIELD_TYPES = Object.freeze([
  'name',
  'firstName',
  'lastName',
  'email',
  'phone',
  'linkedin',
  'portfolio',
] as const);
export type CandidateFieldType = (typeof CANDIDATE_FIELD_TYPES)[number];

/** What a field asks for. */
export const FORM_FIELD_TYPES = Object.freeze([
  ...CANDIDATE_FIELD_TYPES,
  'pan_number',
  'aadhaar_number',
  'voter_id_number',
  'passport_number',
  'identity_number',
  'date_of_birth',
  'address',
  'document_upload',
  'other',
  'unknown',
] as const);
export type FormFieldType = (typeof FORM_FIELD_TYPES)[number];

/** What a document is for, whatever its format. */
export const DOCUMENT_LABELS = Object.freeze({
  resume: 'Resume',
  cover_letter: 'Cover letter',
  pan_card: 'PAN card',
  aadhaar_card: 'Aadhaar card',
  voter_id: 'Voter ID',
  passport: 'Passport',
  driving_license: 'Driving licence',
  identity_document: 'Other identity document',
  photo: 'Photo',
  education_certificate: 'Education certificate',
  address_proof: 'Address proof',
  other_document: 'Other document',
} as const);

export const DOCUMENT_TYPES = Object.freeze([
  ...(Object.keys(DOCUMENT_LABELS) as (keyof typeof DOCUMENT_LABELS)[]),
  'unknown',
] as const);
export type DocumentType = (typeof DOCUMENT_TYPES)[number];
