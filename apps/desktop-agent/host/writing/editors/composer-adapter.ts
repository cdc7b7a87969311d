import type { WritingFieldMetadata } from '#shared/writing/editor.ts';
import type { HostEvents } from '../../bridge/host-events.ts';
import { createPageAdapter } from './page-adapter.ts';

/**
 * What a composer of the UI is like as a field. The host describes it itself and asks its page nothing about
 * it.
 */
const COMPOSER_FIELD: WritingFieldMetadata = Object.freeze({
  tag: 'textarea',
  spellcheck: true,
  readOnly: false,
  disabled: false,
  visible: true,
});

/** Asks the UI's own page for the text of its composers. Sending a prompt stays with the composer. */
export function createComposerAdapter(parts: {
  readonly events: Pick<HostEvents, 'pushToPage'>;
  readonly nextId: () => string;
}) {
  const { events, nextId } = parts;
  const adapter = createPageAdapter({
    kind: 'composer',
    paragraph: false,
    limits: 'composer',
    nextId,
    channel: {
      command: ({ view }, command) => events.pushToPage(view, 'writingComposerCommand', command),
      state: ({ view }, state) => events.pushToPage(view, 'writingComposerState', state),
    },
  });
  return Object.freeze({ ...adapter, field: COMPOSER_FIELD });
}
