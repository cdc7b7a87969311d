import { isOneOf, listOf, membersOf, textOf } from '../checks.ts';

/** What a plan of the hosted service may ask this application to do. */
export const DESKTOP_CAPABILITIES = Object.freeze([
  'resume.read_saved',
  'browser.upload_saved_resume',
  'browser.fill_candidate_field',
  'browser.verify_form_draft',
] as const);
export type DesktopCapability = (typeof DESKTOP_CAPABILITIES)[number];

const NEEDS = new Map<unknown, readonly DesktopCapability[]>([
  ['upload_saved_resume', ['resume.read_saved', 'browser.upload_saved_resume']],
  ['fill_candidate_field', ['browser.fill_candidate_field', 'browser.verify_form_draft']],
]);

/** The ones we know, each once. */
export function normalizeDesktopCapabilities(values: unknown): DesktopCapability[] {
  const named = listOf(values).map((value) => textOf(value).trim());
  return [...new Set(named)].filter((name) => isOneOf(name, DESKTOP_CAPABILITIES));
}

export function requiredCapabilitiesForStep(step: unknown): readonly DesktopCapability[] {
  return NEEDS.get(membersOf(step).op) ?? [];
}

export function hasDesktopCapabilities(available: unknown, required: unknown): boolean {
  const present = normalizeDesktopCapabilities(available);
  return listOf(required).every((capability) => isOneOf(capability, present));
}
