// Dictation into the fields of websites. It belongs to the voice assistant: AI Write's settings don't govern it, only
// its rules on fields that are left alone.
import { randomUUID } from 'node:crypto';

import type { DictateRequest, WritingFieldMetadata } from '#shared/writing/editor.ts';
import type { Voice } from '../../voice/contract.ts';
import {
  type FieldToolsDictation,
  type InputGate,
  WRITING_PAGE_CHANNELS,
  type WritingSender,
  type WritingSenderContext,
} from '../contract.ts';
import { createPageAdapter, frameChannel } from '../editors/page-adapter.ts';
import { classifyField } from '../policy/field-eligibility.ts';
import { addressOf } from '../policy/senders.ts';

interface DictationCommand {
  readonly type: 'prepare' | 'insert';
  readonly text?: string;
}

const GONE = Object.freeze({ ok: false, reason: 'gone' });

/** Dictation into the fields of websites. There is one for the whole host, whatever the profile. */
export function createFieldToolsDictation(parts: {
  readonly context: WritingSenderContext;
  readonly voice: () => Pick<Voice, 'dictationAvailable' | 'startFieldDictation'>;
  readonly inputGate: Pick<InputGate, 'consume'>;
}): FieldToolsDictation {
  const { context, voice, inputGate } = parts;
  const pages = createPageAdapter<DictationCommand>({
    kind: 'page',
    paragraph: true,
    limits: '',
    channel: frameChannel({ command: WRITING_PAGE_CHANNELS.dictationCommand }),
    nextId: randomUUID,
  });

  function available(sender: WritingSender, field: WritingFieldMetadata): boolean {
    if (!voice().dictationAvailable()) return false;
    const facts = context(sender);
    if (!facts || facts.incognito || facts.protectedDocument || !classifyField(field).eligible) return false;
    const [top, own] = [facts.topUrl, addressOf(sender.frame)].map((url) => URL.parse(url));
    return /^https?:$/.test(top?.protocol ?? '') && top?.origin === own?.origin;
  }

  /**
   * Opens a dictation into a field. The place is pinned in the page before anybody speaks, and everything is
   * judged again before the text goes in.
   */
  async function open({ view, frame }: WritingSender, { editorId, field, rect }: DictateRequest) {
    const sender = { view, frame };
    if (!available(sender, field) || !inputGate.consume(view.id)) return { ok: false };
    const profileId = context(sender)?.profileId;
    const target = { ...sender, editorId };
    const prepared = await pages.command(target, { type: 'prepare' });
    if (prepared.ok !== true) return { ok: false };

    async function insert(text: string): Promise<{ readonly ok: boolean }> {
      const isSame = context(sender)?.profileId === profileId && available(sender, field);
      if (!isSame) return GONE;
      const answer = await pages.command(target, { type: 'insert', text });
      return { ok: answer.ok === true };
    }
    return voice().startFieldDictation(view, rect, { insert });
  }

  return Object.freeze({ available, open, reply: pages.reply });
}
