/** Whoever wants to hear of something. One that fails takes nothing from the others. */
export function createListeners<Told extends unknown[]>(failed: (error: unknown) => void = () => {}) {
  const listeners = new Set<{ hear: (...told: Told) => unknown }>();
  return {
    /** Gives back what ends it. */
    add(listener: (...told: Told) => unknown): () => void {
      const entry = { hear: listener };
      listeners.add(entry);
      return () => void listeners.delete(entry);
    },
    tell(...told: Told): void {
      for (const { hear } of [...listeners]) {
        try {
          hear(...told);
        } catch (error) {
          failed(error);
        }
      }
    },
  };
}
