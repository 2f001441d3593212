/**
 * A number that changes whenever the identity behind requests may have changed. Work that waits takes it along and
 * drops its result when the number is another one by then.
 */
export function createIdentityLifetime() {
  const listeners = new Set<() => void>();
  let generation = 0;
  return {
    get generation(): number {
      return generation;
    },
    set generation(next: number) {
      generation = next;
      for (const listener of [...listeners]) {
        try {
          listener();
        } catch {
          // The others must still let go of the earlier identity.
        }
      }
    },
    /** Listeners are called in the order in which they came. */
    onIdentityTransition(listener: () => void): () => void {
      listeners.add(listener);
      return () => void listeners.delete(listener);
    },
  };
}
