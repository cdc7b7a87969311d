import { useEffect, useRef, useState } from 'preact/hooks';
import type { ActionButton } from '../../../contracts/tasks/conversation/conversation.ts';

/** An action's button as its handler sees and changes it. */
export interface ActionControl extends ActionButton {
  title: string;
  removeAttribute(name: string): void;
}

interface Look {
  readonly disabled: boolean;
  readonly label: string;
  readonly title: string;
  readonly hasAction: boolean;
}

/**
 * A button that its handler changes while it works, and that stands as before when the handler fails. Give
 * the component a new key for every action: what an earlier handler still writes then reaches nobody.
 */
export function useActionControl(
  dataset: ActionButton['dataset'],
  label: string,
  title: string,
  handler: ((control: ActionControl) => unknown) | undefined,
) {
  const first: Look = { disabled: false, label, title, hasAction: true };
  const [look, setLook] = useState(first);
  const latest = useRef(look);
  const isShown = useRef(true);
  useEffect(
    () => () => {
      isShown.current = false;
    },
    [],
  );

  function change(fields: Partial<Look>): void {
    if (!isShown.current) return;
    latest.current = { ...latest.current, ...fields };
    setLook(latest.current);
  }

  async function press(event: Event): Promise<void> {
    event.stopPropagation();
    if (!handler || latest.current.disabled) return;
    try {
      await handler(createControl(dataset, () => latest.current, change));
    } catch {
      change(first);
    }
  }

  return { look, press };
}

function createControl(
  dataset: ActionButton['dataset'],
  look: () => Look,
  change: (fields: Partial<Look>) => void,
): ActionControl {
  return {
    dataset,
    get disabled() {
      return look().disabled;
    },
    set disabled(disabled) {
      change({ disabled });
    },
    get textContent() {
      return look().label;
    },
    set textContent(label) {
      change({ label: label ?? '' });
    },
    get title() {
      return look().title;
    },
    set title(title) {
      change({ title });
    },
    removeAttribute(name) {
      if (name === 'data-action') change({ hasAction: false });
    },
  };
}
