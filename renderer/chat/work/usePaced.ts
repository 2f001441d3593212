import { useEffect, useReducer, useRef } from 'react';

/** Shorter work is done each time. */
const NOTICED_MS = 8;
/** So many times as long as the work took, it rests. Drawing what came of it takes about as long again. */
const REST = 10;

interface Done<Result> {
  inputs: readonly unknown[];
  result: Result;
  restsUntil: number;
}

/**
 * What follows from inputs that change often, like `useMemo`; work that takes long is done the more seldom, though, so that
 * the page stays quick. The newest inputs always have their turn.
 */
export function usePaced<Result>(work: () => Result, inputs: readonly unknown[]): Result {
  const last = useRef<Done<Result> | null>(null);
  const [, workAgain] = useReducer((turn: number) => turn + 1, 0);
  const begun = performance.now();
  let done = last.current;
  const isDone = done !== null && inputs.every((input, at) => input === done?.inputs[at]);
  if (done === null || (!isDone && begun >= done.restsUntil)) {
    const result = work();
    const tookMs = performance.now() - begun;
    done = { inputs, result, restsUntil: tookMs < NOTICED_MS ? 0 : begun + tookMs * REST };
    last.current = done;
  }
  const waitMs = done.inputs === inputs || isDone ? 0 : done.restsUntil - begun;
  useEffect(() => {
    if (waitMs <= 0) return;
    const timer = setTimeout(workAgain, waitMs);
    return () => clearTimeout(timer);
  });
  return done.result;
}
