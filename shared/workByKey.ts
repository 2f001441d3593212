type Work<Result> = () => Result | Promise<Result>;

/**
 * Who asks while work with the same key runs gets the answer of that work; the own is not begun. Only for work that the
 * key describes wholly: whatever else it depends on belongs into the key.
 */
export function createJoinedWork<Key, Result>(): (key: Key, work: Work<Result>) => Promise<Result> {
  const running = new Map<Key, Promise<Result>>();
  return (key, work) => {
    const held = running.get(key);
    if (held) return held;
    const run = Promise.resolve()
      .then(work)
      .finally(() => running.delete(key));
    running.set(key, run);
    return run;
  };
}

/** Work with the same key runs one after the other, in the order it was asked for; a failure ends only its own. */
export function createWorkInTurn<Key>(): <Result>(key: Key, work: Work<Result>) => Promise<Result> {
  const last = new Map<Key, Promise<unknown>>();
  return (key, work) => {
    const run = (last.get(key) ?? Promise.resolve()).then(work);
    const settled = run.then(
      () => {},
      () => {},
    );
    last.set(key, settled);
    void settled.then(() => {
      if (last.get(key) === settled) last.delete(key);
    });
    return run;
  };
}
