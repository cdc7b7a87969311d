import type { Bounds } from '#shell/types/index.ts';

/** One question to the person, about one site. */
export type PasswordPromptModel = { readonly origin: string } & (
  | { readonly kind: 'enable' }
  | { readonly kind: 'save' | 'generate'; readonly username: string }
  | {
      readonly kind: 'update';
      readonly username: string;
      /** Another login than the one just used has this name. */
      readonly confirmReplacement?: true;
    }
  | {
      readonly kind: 'fill';
      readonly usernames: readonly string[];
      /** There is no field for the password. */
      readonly usernameOnly: boolean;
      readonly allowLogin: boolean;
      /** The field that asked, in the page's own pixels. */
      readonly anchor?: Bounds;
    }
  | { readonly kind: 'error'; readonly message: string }
);

/** What the person answered. Null when the question was closed, replaced or left alone. */
export type PasswordPromptAnswer =
  | null
  | 'dismiss'
  | 'save'
  | 'never'
  | number
  | { readonly action: 'save'; readonly username: string; readonly password?: string }
  | { readonly action: 'login'; readonly index: number };
