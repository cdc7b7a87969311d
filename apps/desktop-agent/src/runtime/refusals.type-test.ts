// Faults that the compiler must refuse. Nothing runs this file: it fails the type check when one of them gets through.
import type { Found, VersionedStoreOptions } from '#common/storage/versioned-store.ts';
import type { BodyOf } from './body-readers.ts';

interface Notes {
  readonly notes: readonly string[];
}

// @ts-expect-error: a misspelt member of a request, which would be overlooked
export const colour = (body: BodyOf<'POST /api/spaces'>) => body.colour;
// @ts-expect-error: a misspelt member of a stored document, which would be gone after the next start
export const stored = (document: Found<Notes>) => document.note;
// @ts-expect-error: or when it is brought up to date
export const migrate: VersionedStoreOptions<Notes>['migrate'] = ({ note }) => ({ notes: note });
