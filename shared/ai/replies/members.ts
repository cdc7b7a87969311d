// What the schemas of replies are made of. A reply is never refused for one member: what is missing, or of another
// kind than it should be, counts as left out, and what has no name here is dropped.
import * as v from 'valibot';

/** A text, empty when there is none. */
export const text = v.fallback(v.string(), '');

/** A yes or no: anything but a yes is a no. */
export const flag = v.fallback(v.boolean(), false);

/** A member that the service may leave out, and what stands in for it. */
export function maybe<
  const Schema extends v.GenericSchema,
  const Default extends v.InferInput<Schema> | undefined = undefined,
>(schema: Schema, otherwise?: Default) {
  return v.fallback(v.optional(schema, otherwise as Default), otherwise as never);
}

/** A list, empty when there is none. */
export function list<Item extends v.GenericSchema>(item: Item) {
  return v.fallback(v.array(item), []) as v.GenericSchema<
    readonly v.InferInput<Item>[],
    readonly v.InferOutput<Item>[]
  >;
}

export function record<const Entries extends v.ObjectEntries>(entries: Entries) {
  const members = v.object(entries);
  return v.fallback(members, () => v.parse(members, {}));
}

/** Schemas for members of this type, each under its own name. */
export type MembersNamedBy<Value> = { readonly [Name in keyof Value]?: v.GenericSchema };
