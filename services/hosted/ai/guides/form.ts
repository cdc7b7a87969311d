/** A JSON schema: it tells the model what to write, and checks what it wrote. */
export type Form = Readonly<Record<string, unknown>>;

export const text: Form = { type: 'string' };
export const flag: Form = { type: 'boolean' };
export const number: Form = { type: 'number' };
export const whole: Form = { type: 'integer' };
export const anyRecord: Form = { type: 'object' };

export function choice(...values: readonly string[]): Form {
  return { enum: values };
}

export function list(items: Form, most?: number): Form {
  return { type: 'array', items, ...(most !== undefined && { maxItems: most }) };
}

/** A record of these members. One whose name ends in `?` may be missing. */
export function record(members: Readonly<Record<string, Form>>): Form {
  const forms = Object.entries(members).map(([name, form]) => [name.replace(/\?$/, ''), form]);
  return {
    type: 'object',
    properties: Object.fromEntries(forms),
    required: Object.keys(members).filter((name) => !name.endsWith('?')),
    additionalProperties: false,
  };
}

/** The same form with a word on what belongs there. */
export function told(form: Form, description: string): Form {
  return { ...form, description };
}
