/**
 * A feature whose area has not written its interface yet. Its name is taken; nothing can be called on it,
 * so whoever needs an operation completes the interface first.
 */
export type PendingFeature = object;

/** A page script whose area has not written its interface yet. */
export type PendingGlobal = object;

/** The features or parts of an area that has none. */
export type None = Record<never, never>;
