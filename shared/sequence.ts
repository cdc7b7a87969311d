/** Runs a piece of work when every earlier one has settled, whatever became of it. */
export type Sequence = <Result>(work: () => Result | PromiseLike<Result>) => Promise<Result>;

/** Lets work go one after the other, in the order of the calls. A failure reaches only who asked for that piece. */
export function createSequence(): Sequence {
  let last: Promise<unknown> = Promise.resolve();

  return (work) => {
    const done = last.then(work);
    last = done.catch(() => {});
    return done;
  };
}
