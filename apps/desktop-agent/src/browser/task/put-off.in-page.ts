/**
 * Tells for how many milliseconds the page may still put off what a press has begun, as sites do that offer an "Undo".
 * It notices what is begun from its first call on.
 */
export function putOffFor(): number {
  /** How late a timer may ring on a busy machine. Until it has, what it puts off is still to come. */
  const LATE_MS = 5000;
  interface Timers {
    /** When each of them is over. An interval runs until it is stopped. */
    readonly ends: Map<number, number>;
    /** When something was last pressed, and when one of the timers has rung. */
    pressed: number;
    rung: number;
    /** Whether one of them is ringing. */
    isRinging: boolean;
    /** Whether the last one that rang goes back to a press of the task, and not of the person. */
    isTasks: boolean;
    begun: number;
    /** When the last one of the task's has rung that no other followed, and when somebody pressed what may send. */
    over: number;
    sends: number;
  }
  const KEY = Symbol.for('orvan.timers');
  const PRESSED = Symbol.for('orvan.pressed');
  const scope = window as unknown as { [KEY]?: Timers; [PRESSED]?: boolean | null };

  function notice(): Timers {
    const timers: Timers = {
      ends: new Map(),
      pressed: Number.NaN,
      rung: Number.NaN,
      isRinging: false,
      isTasks: true,
      begun: 0,
      over: 0,
      sends: 0,
    };
    const onPress = (event: Event) => {
      timers.pressed = performance.now();
      if (event.type === 'click' || (event as KeyboardEvent).key === 'Enter') timers.sends = Date.now();
    };
    for (const type of ['keydown', 'pointerdown', 'click']) window.addEventListener(type, onPress, true);

    /**
     * Whether a timer puts something off. A countdown goes on by the second. What comes again after a longer
     * time only looks for news.
     */
    function isPutOff(delay: number, isOnce: boolean): boolean {
      const now = performance.now();
      const isOfPress = now - timers.pressed < 300;
      const longest = isOfPress && isOnce ? 30_000 : 1000;
      return (isOfPress || timers.isRinging || now - timers.rung < 20) && delay >= 400 && delay <= longest;
    }

    for (const name of ['setTimeout', 'setInterval'] as const) {
      const begin = window[name] as (handler: TimerHandler, delay?: number, ...rest: unknown[]) => number;
      const isOnce = name === 'setTimeout';
      const noticed = (handler: TimerHandler, delay = 0, ...rest: unknown[]) => {
        if (typeof handler !== 'function' || !isPutOff(delay, isOnce))
          return begin.call(window, handler, delay, ...rest);
        const follows = timers.isRinging || performance.now() - timers.rung < 20;
        const isTasks = follows ? timers.isTasks : scope[PRESSED] !== true;
        timers.begun++;
        const ring = (...given: unknown[]) => {
          if (isOnce) timers.ends.delete(id);
          timers.rung = performance.now();
          timers.isRinging = true;
          timers.isTasks = isTasks;
          const { begun } = timers;
          try {
            handler.apply(window, given);
          } finally {
            timers.isRinging = false;
            const goesOn = timers.begun > begun || timers.ends.has(id);
            if (isTasks && !goesOn) timers.over = Date.now();
          }
        };
        const id = begin.call(window, ring, delay, ...rest);
        timers.ends.set(id, performance.now() + (isOnce ? delay + LATE_MS : 30_000));
        return id;
      };
      Object.assign(window, { [name]: noticed });
    }
    for (const name of ['clearTimeout', 'clearInterval'] as const) {
      const stop = window[name];
      const noticed = (id?: number) => {
        timers.ends.delete(Number(id));
        stop.call(window, id);
      };
      Object.assign(window, { [name]: noticed });
    }
    return timers;
  }

  scope[KEY] ??= notice();
  return Math.max(0, ...[...scope[KEY].ends.values()].map((end) => end - performance.now()));
}

/** Whether a request of that time is what a press of the task had put off, and not what somebody has pressed since. */
export function wasPutOff(at: number): boolean {
  const { [Symbol.for('orvan.timers')]: timers } = window as object as Readonly<
    Record<symbol, { readonly over: number; readonly sends: number } | undefined>
  >;
  return timers !== undefined && timers.over > timers.sends && at - timers.over < 1000;
}
